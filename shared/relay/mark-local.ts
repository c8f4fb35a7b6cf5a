import type { Action } from "../actions/create-action.ts";

/** An action with this mark is reduced by its receiver and not forwarded. */
export const markLocal = (action: Action): Action => ({
  ...action,
  meta: { ...action.meta, scope: "local" },
});
