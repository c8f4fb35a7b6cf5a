import type { Action } from "#shared/actions/create-action.ts";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import type { Dispose } from "#shared/dispose.ts";
import { type WrittenEvent, writeEvent } from "#shared/link/link.ts";
import { markLocal } from "#shared/relay/mark-local.ts";

export interface ActionTarget {
  sendAction(action: WrittenEvent): void;
}

/** The encoded form in which actions arrived from other processes, ready to be forwarded. */
const receivedActions = new WeakMap<Action, WrittenEvent>();

/** Turns a received action into the one that the main store dispatches to all processes. */
export function takeReceivedAction(received: Action, written: WrittenEvent): Action {
  const { scope, ...meta } = received.meta ?? {};
  const action = { ...received, meta };
  if (scope === "local") receivedActions.set(action, written);
  return action;
}

/** Forwards every action of the main store to all other processes, in the same order. */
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
