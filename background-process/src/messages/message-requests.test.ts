import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { test } from "node:test";
import { logout } from "#shared/actions/account.ts";
import {
  getInAppMessages,
  MESSAGE_ACTION_CES_SURVEY,
  MESSAGE_ACTION_KEX,
} from "#shared/state/in-app-messages.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startCloudService } from "../../../cloud-service/start-cloud-service.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { serveMessageRequests } from "./message-requests.ts";

const daysAgo = (days: number) => Date.now() - days * 24 * 60 * 60 * 1000;

const actionsFor = async ({ facade }: Teammate) =>
  (await facade.api.getInAppMessages()).objects.map(({ action }) => action);

test("the service's messages", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const bob = await team.add("bob");
  const carol = await team.addWaiting("carol");

  await t.test("only the owner is told who waits", async () => {
    assert.deepEqual(await Promise.all([team.owner, bob, carol].map(actionsFor)), [
      [MESSAGE_ACTION_KEX],
      [],
      [],
    ]);
  });

  await t.test("the survey comes after two weeks, and only its first answer is mailed", async () => {
    service.setAccount(bob.email, { registeredAt: daysAgo(13) });
    assert.deepEqual(await actionsFor(bob), []);
    service.setAccount(bob.email, { registeredAt: daysAgo(15) });
    assert.deepEqual(await actionsFor(bob), [MESSAGE_ACTION_CES_SURVEY]);
    for (const score of [4, 1])
      await bob.facade.api.sendFeedback({ action: "rated", interacted_at: "", score });
    const answers = service.readMails().flatMap(({ text }) => /Score: \d/.exec(text) ?? []);
    assert.deepEqual([answers, await actionsFor(bob)], [["Score: 4"], []]);
  });

  await t.test("an answer that arrives after the log-out is not stored", async (t) => {
    const serving = bob.device.runner.run(serveMessageRequests, bob.facade);
    t.after(() => serving.cancel());
    t.mock.method(bob.facade.api, "getInAppMessages", async () => {
      await bob.ask(logout, {});
      return { meta: { dot_type: null }, objects: [{ id: 7, created_at: 0, title: "For Bob" }] };
    });
    await assert.rejects(bob.ask(getInAppMessages, undefined));
    assert.deepEqual(await bob.store.inAppMessageRepository.getAll(), []);
  });
});

test("the program's own service never asks for the survey", async (t) => {
  const holder = createServer().listen(0, "127.0.0.1");
  await once(holder, "listening");
  const heldAddress = `http://127.0.0.1:${(holder.address() as AddressInfo).port}`;
  const service = await startCloudService({ folder: temporaryFolder(t), heldAddress });
  holder.on("connection", service.accept);
  t.after(() => {
    holder.close();
    return service.close();
  });
  const ada = await Teammate.signUp(t, service, "ada");
  service.setAccount(ada.email, { registeredAt: daysAgo(15) });
  assert.deepEqual(await actionsFor(ada), []);
});
