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

/** Forwards every action of the main store to all other processes, or to its receiver, in the same order. */
export class ActionRetranslator {
  /** With their window ids. */
  #targets = new Map<ActionTarget, number>();

  subscribe(target: ActionTarget, windowId: number): Dispose {
    this.#targets.set(target, windowId);
    return () => void this.#targets.delete(target);
  }

  sendAction(action: Action): void {
    const written = receivedActions.get(action) ?? writeEvent(ACTION_CHANNEL, markLocal(action));
    const receiver = action.meta?.receiver;
    for (const [target, windowId] of this.#targets) {
      if (receiver === undefined || receiver === windowId) target.sendAction(written);
    }
  }
}
