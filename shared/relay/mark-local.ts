import type { Action } from "../actions/create-action.ts";

/** Whoever gets an action marked like this takes it for itself and sends it nowhere. */
export const markLocal = (action: Action): Action => ({
  ...action,
  meta: { ...action.meta, scope: "local" },
});
