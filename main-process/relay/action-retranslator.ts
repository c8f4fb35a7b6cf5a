import type { Action } from "#shared/actions/create-action.ts";
import type { Dispose } from "#shared/dispose.ts";

export interface ActionTarget {
  sendAction(action: Action): void;
}

/** Hands every action of the main store to all other processes, in one order. */
export class ActionRetranslator {
  #targets = new Set<ActionTarget>();

  subscribe(target: ActionTarget): Dispose {
    this.#targets.add(target);
    return () => void this.#targets.delete(target);
  }

  sendAction(action: Action): void {
    for (const target of this.#targets) target.sendAction(action);
  }
}
