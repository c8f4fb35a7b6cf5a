import type { Action } from "#shared/actions/create-action.ts";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import type { Dispose } from "#shared/dispose.ts";
import { WrittenEvent } from "#shared/link/link.ts";

export interface ActionTarget {
  sendAction(action: WrittenEvent): void;
}

/** Hands every action of the main store to all other processes, in one order. */
export class ActionRetranslator {
  #targets = new Set<ActionTarget>();

  subscribe(target: ActionTarget): Dispose {
    this.#targets.add(target);
    return () => void this.#targets.delete(target);
  }

  sendAction(action: Action): void {
    const written = new WrittenEvent(ACTION_CHANNEL, action);
    for (const target of this.#targets) target.sendAction(written);
  }
}
