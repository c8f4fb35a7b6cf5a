import { configureStore, type Middleware } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { assignWindowIdToActions } from "#shared/relay/assign-window-id.ts";
import { isUnheardEvent } from "#shared/state/analytics-service.ts";
import { type RootState, rootReducer } from "#shared/state/root-reducer.ts";
import { mainProcessId } from "#shared/window-ids.ts";
import { onWorkflowError } from "#shared/workflow-errors.ts";
import type { ActionRetranslator } from "../relay/action-retranslator.ts";

/** The one authoritative state, and the runner of the main process's workflows on it. */
export function createMainStore(retranslator: ActionRetranslator) {
  const runner = createSagaMiddleware({ onError: onWorkflowError });
  const store = configureStore({
    reducer: rootReducer,
    devTools: false,
    middleware: (standard) =>
      standard({ serializableCheck: false, immutableCheck: false }).concat(
        assignWindowIdToActions(mainProcessId),
        runner,
        forwardToRenderer(retranslator),
      ),
  });
  return { store, runner };
}

export type MainStore = ReturnType<typeof createMainStore>["store"];

function forwardToRenderer(retranslator: ActionRetranslator): Middleware<unknown, RootState> {
  return ({ getState }) =>
    (next) =>
    (value) => {
      const action = value as Action;
      if (action.meta?.scope !== "local" && !isUnheardEvent(action, getState()))
        retranslator.sendAction(action);
      return next(action);
    };
}
