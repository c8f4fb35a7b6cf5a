import type { Action } from "#shared/actions/create-action.ts";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import type { Dispose } from "#shared/dispose.ts";
import { type WrittenEvent, writeEvent } from "#shared/link/link.ts";
import { markLocal } from "#shared/relay/mark-local.ts";

export interface ActionTarget {
  sendAction(action: WrittenEvent): void;
}

/** Actions that another process has sent, as they came: marked for those who get them. */
const receivedActions = new WeakMap<Action, WrittenEvent>();

/** The action as the main store takes it, which is meant for everybody. */
export function takeReceivedAction(received: Action, written: WrittenEvent): Action {
  const { scope, ...meta } = received.meta ?? {};
  const action = { ...received, meta };
  if (scope === "local") receivedActions.set(action, written);
  return action;
}

/** Hands every action of the main store to all other processes, in one order. */
export class ActionRetranslator {
  #targets = new Set<ActionTarget>();

  subscribe(target: ActionTarget): Dispose {
    this.#targets.add(target);
    return () => void this.#targets.delete(target);
  }

  sendAction(action: Action): void {
    const written = receivedActions.get(action) ?? writeEvent(ACTION_CHANNEL, markLocal(action));
    for (const target of this.#targets) target.sendAction(written);
  }
}
