import type { TestContext } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import { dispatchRequest, type Workflow } from "#shared/actions/requests.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { universalUndo } from "#shared/undo.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import type { Store } from "../storage/store.ts";
import { openStore, storeFolder } from "../storage/test-device.ts";
import { takeAllRecords } from "./record-lists.ts";

/** Serves record requests on a real store and a real state, without the processes around them. */
export async function startRecordRequests(t: TestContext, ...workflows: ((store: Store) => Workflow)[]) {
  const store = await openStore(
    t,
    storeFolder(t),
    new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()),
  );
  const runner = createSagaMiddleware();
  const { dispatch, getState } = configureStore({
    reducer: rootReducer,
    middleware: (standard) => standard({ serializableCheck: false, immutableCheck: false }).concat(runner),
  });
  dispatch(takeAllRecords(store));
  /** Everything that has been dispatched. */
  const actions: Action[] = [];
  runner.run(function* () {
    yield* takeEvery("*", (action: Action) => void actions.push(action));
  });
  for (const workflow of workflows) runner.run(workflow, store);
  return {
    store,
    runner,
    dispatch,
    getState,
    actions,
    ask: <Payload, Answer>(family: RequestFamily<Payload, Answer>, payload: NoInfer<Payload>) =>
      dispatchRequest(runner, family, payload),
    /** Answers the latest offer to undo, and gives its text. */
    answerUndo(outcome: "processed" | "canceled"): string {
      const snack = getState().snacks.findLast((snack) => snack.variant === "process")!;
      dispatch(universalUndo()[outcome]({ id: snack.id }));
      return `${snack.message} ${snack.target}`;
    },
  };
}
