import type { Middleware } from "@reduxjs/toolkit";
import type { Action } from "../actions/create-action.ts";

/** Marks every action with the process that dispatched it first. */
export function assignWindowIdToActions(windowId: number): Middleware {
  return () => (next) => (value) => {
    const action = value as Action;
    if (action.meta?.windowId !== undefined) return next(action);
    return next({ ...action, meta: { ...action.meta, windowId } });
  };
}
