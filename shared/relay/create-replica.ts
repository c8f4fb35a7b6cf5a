import { configureStore, type Reducer } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import type { Action } from "../actions/create-action.ts";
import type { BootData } from "../boot-data.ts";
import { ACTION_CHANNEL, REPLICA_CURRENT_CHANNEL, REPLICA_READY_CHANNEL } from "../channels.ts";
import type { Link } from "../link/link.ts";
import { type RootState, rootReducer } from "../state/root-reducer.ts";
import { onWorkflowError } from "../workflow-errors.ts";
import { assignWindowIdToActions } from "./assign-window-id.ts";
import { forwardToMain } from "./forward-to-main.ts";

/**
 * The store of a page or of the background process: a copy of the main state that follows every action. A custom
 * reducer can add state that only this process has.
 */
export function createReplica<State extends RootState = RootState>(
  link: Link,
  { windowId, state }: Pick<BootData, "windowId" | "state">,
  reducer: Reducer<State> = rootReducer as Reducer<unknown> as Reducer<State>,
) {
  const runner = createSagaMiddleware({ onError: onWorkflowError });
  const store = configureStore({
    reducer,
    preloadedState: state as State,
    devTools: false,
    middleware: (standard) =>
      standard({ serializableCheck: false, immutableCheck: false }).concat(
        assignWindowIdToActions(windowId),
        forwardToMain(link),
        runner,
      ),
  });
  return {
    store,
    runner,
    /**
     * Starts receiving the actions since the snapshot. Start workflows that must not miss one before calling this.
     * Resolves once the state is as new as main's was at the call.
     */
    follow(): Promise<void> {
      link.on<Action>(ACTION_CHANNEL, (action) => void store.dispatch(action));
      const current = new Promise<void>((resolve) => link.on(REPLICA_CURRENT_CHANNEL, () => resolve()));
      link.emit(REPLICA_READY_CHANNEL);
      return current;
    },
  };
}

export type Replica<State extends RootState = RootState> = ReturnType<typeof createReplica<State>>;
