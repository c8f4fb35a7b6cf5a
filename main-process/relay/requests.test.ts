import assert from "node:assert/strict";
import { test } from "node:test";
import type { Saga } from "redux-saga";
import { createRequest } from "#shared/actions/create-request.ts";
import { dispatchRequest, serveRequests } from "#shared/actions/requests.ts";
import { settleAbandonedRequests } from "#shared/actions/settle-abandoned-requests.ts";
import type { BootData } from "#shared/boot-data.ts";
import { HttpError, UserCancelDialogueError } from "#shared/errors.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { createMainStore } from "../application/main-store.ts";
import { ActionRetranslator } from "./action-retranslator.ts";
import { ReplicaFeed } from "./replica-feed.ts";

/** The main process with its line to another one, which can start, and be lost, at any time. */
function startMain() {
  const retranslator = new ActionRetranslator();
  const { store, runner } = createMainStore(retranslator);
  runner.run(settleAbandonedRequests);
  return (windowId: number) => {
    const feed = new ReplicaFeed(store, () => ({ windowId, deviceSettings: {} }) as BootData);
    retranslator.subscribe(feed);
    return async (...workflows: Saga[]) => {
      const [near, far] = connectedLinks();
      feed.connect(far);
      const { runner, follow } = createReplica(near, await receiveBootData<BootData>(near));
      for (const workflow of workflows) runner.run(workflow);
      follow();
      return { runner, link: near };
    };
  };
}

test("a window's request waits for the background process, fails with its error, and ends when the process is lost", async () => {
  const startProcess = startMain();
  const startBackground = startProcess(backgroundProcessId);
  const window = await startProcess(3)();
  const open = createRequest<string, number>("OPEN");

  const early = dispatchRequest(window.runner, open, "vault");
  const failing = dispatchRequest(window.runner, open, "");
  const serve = () =>
    serveRequests<string, number>(open, async (name) => {
      if (name === "for ever") return new Promise(() => {});
      if (!name) throw new HttpError({ status: 404, statusText: "gone" });
      return name.length;
    });
  const background = await startBackground(serve);
  assert.equal(await early, 5);
  const error: HttpError = await failing.then(
    () => assert.fail(),
    (reason) => reason,
  );
  assert.ok(error instanceof HttpError && HttpError.ignorableAPIError(error));
  assert.deepEqual([error.status, error.message], [404, "gone"]);

  const endless = dispatchRequest(window.runner, open, "for ever");
  assert.equal(await dispatchRequest(window.runner, open, "a"), 1);
  background.link.close();
  await assert.rejects(endless, UserCancelDialogueError);
  const later = dispatchRequest(window.runner, open, "four");
  await startBackground(serve);
  assert.equal(await later, 4);
});
