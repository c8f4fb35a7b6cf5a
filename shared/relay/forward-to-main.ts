import { isFluxStandardAction, type Middleware } from "@reduxjs/toolkit";
import type { Action } from "../actions/create-action.ts";
import { ACTION_CHANNEL } from "../channels.ts";
import type { Link } from "../link/link.ts";
import { isUnheardEvent } from "../state/analytics-service.ts";
import type { RootState } from "../state/root-reducer.ts";
import { markLocal } from "./mark-local.ts";

/**
 * Sends shared actions to the main process instead of reducing them. They come back marked as local, in the order
 * that all processes see.
 */
export function forwardToMain(link: Link): Middleware<unknown, RootState> {
  return ({ getState }) =>
    (next) =>
    (value) => {
      const action = value as Action;
      const isForEverybody =
        isFluxStandardAction(action) &&
        action.meta?.scope !== "local" &&
        !action.type.startsWith("@@") &&
        !isUnheardEvent(action, getState());
      if (!isForEverybody) return next(action);
      // Marked here already, so that main can forward it to all others without encoding it again.
      link.emit(ACTION_CHANNEL, markLocal(action));
      return action;
    };
}
