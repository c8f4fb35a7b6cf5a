import { isFluxStandardAction, type Middleware } from "@reduxjs/toolkit";
import type { Action } from "../actions/create-action.ts";
import { ACTION_CHANNEL } from "../channels.ts";
import type { Link } from "../link/link.ts";
import { markLocal } from "./mark-local.ts";

/**
 * Sends what concerns everybody to the main process and no further: it comes back marked as local, in the one
 * order that all processes see.
 */
export function forwardToMain(link: Link): Middleware {
  return () => (next) => (value) => {
    const action = value as Action;
    const isForEverybody =
      isFluxStandardAction(action) && action.meta?.scope !== "local" && !action.type.startsWith("@@");
    if (!isForEverybody) return next(action);
    // Marked already here: main passes it on to all others as it is.
    link.emit(ACTION_CHANNEL, markLocal(action));
    return action;
  };
}
