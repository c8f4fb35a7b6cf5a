import { configureStore, Tuple } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { createRequest } from "#shared/actions/create-request.ts";
import { callShowDialog, type DialogRequest } from "#shared/actions/dialogs.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import { Link } from "#shared/link/link.ts";
import { assignWindowIdToActions } from "#shared/relay/assign-window-id.ts";
import { forwardToMain } from "#shared/relay/forward-to-main.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { showUndoFlow } from "#shared/undo.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";

// Preloaded into the program's processes. The background process then serves requests with which a test makes it
// ask the windows, as its own workflows do.

if (process.argv[1]?.endsWith("start-background.ts")) {
  const { on } = Link.prototype;
  Link.prototype.on = function (event, listener) {
    if (event === ACTION_CHANNEL) {
      Link.prototype.on = on;
      serveTestRequests(this);
    }
    return on.call(this, event, listener as never);
  };
}

function serveTestRequests(link: Link): void {
  const runner = createSagaMiddleware();
  const store = configureStore({
    reducer: rootReducer,
    middleware: () => new Tuple(assignWindowIdToActions(backgroundProcessId), forwardToMain(link), runner),
  });
  link.on<Action>(ACTION_CHANNEL, (action) => void store.dispatch(action));

  /** Shows a dialog and gives its answer. */
  const askUser = createRequest<DialogRequest, unknown>("TEST_ASK_USER");
  runner.run(serveRequests<DialogRequest, unknown>, askUser, callShowDialog);

  /** Does something that can be undone first, and logs to the console that it was done. */
  const move = createRequest<{ id: string; timer: number }, string>("TEST_MOVE");
  runner.run(
    serveRequests<{ id: string; timer: number }, string>,
    move,
    function* (payload): Workflow<string> {
      const { id, timer } = payload;
      const texts = { message: "Moving a host to", target: "Production" };
      yield* showUndoFlow({ payload: { id, createdAt: new Date(), variant: "process", ...texts }, timer });
      console.log(`moved ${id}`);
      return "moved";
    },
  );
}
