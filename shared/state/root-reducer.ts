import { combineReducers } from "@reduxjs/toolkit";

/** Every slice that all processes hold a replica of. */
export const rootReducer = combineReducers({
  authorized: (isAuthorized: boolean = false) => isAuthorized,
});

export type RootState = ReturnType<typeof rootReducer>;
