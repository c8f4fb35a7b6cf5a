import assert from "node:assert/strict";
import { cpSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import type { HostFields } from "#shared/records/host.ts";
import { answer, openHosts } from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { type Device, settled, startDevice } from "./test-program.ts";

const email = "ada@example.com";
const password = "correct horse";

const saveHost = (device: Device, host: object) => device.ask<HostFields>("SAVE_HOST", { host });

test(
  "a second device logs in to a server with what it has received",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t);
    const service = await startTestCloud(t);
    const [here, there] = await Promise.all([startDevice(t, service), startDevice(t, service)]);
    await Promise.all([settled(here), settled(there)]);
    await here.ask("EMAIL_SIGN_UP", { email, password });
    const identity = { is_visible: false, username: user.name, password: user.password };
    await saveHost(here, {
      label: "server",
      address: "127.0.0.1",
      ssh_config: { port: sshd.port, identity },
    });
    await here.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");

    await there.ask("LOGIN", { username: email, password, rememberPassword: true });
    await there.showsHosts("server");
    const host = await there.page.evaluate(() => storeForUi.store.getState().entities.hosts[0]!);
    await openHosts(there.page, host);
    await answer(there.page, /can not be established/);
    await untilConnected(there.page);
    assert.equal(await runInTerminal(there.page, "whoami"), user.name);

    await there.ask("SYNC_HISTORY");
    await here.ask("SYNC_HISTORY");
    await here.page.waitForFunction(() => storeForUi.store.getState().entities.histories.length === 1);
    const [entry] = await here.page.evaluate(() => storeForUi.store.getState().entities.histories);
    assert.deepEqual([entry!.label, entry!.username], ["server", user.name]);
  },
);

test("logging out during a sync leaves no data for the next user", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  // Each save starts a sync, and the last one is left waiting for its response.
  const silences = Array.from({ length: 20 }, () => "silence" as const);
  service.answerNext("sync", ...silences);
  await Promise.all(
    silences.map((_, number) => saveHost(device, { label: `ada ${number}`, address: "192.0.2.1" })),
  );
  while (service.countWaiting("sync") === silences.length) await device.page.waitForTimeout(10);
  await device.ask("LOGOUT", { discardsUnsent: true });
  const { userDataPath } = device.program;
  // The application state is written to disk with a short delay.
  while (readFileSync(join(userDataPath, "application-state"), "latin1").includes(email)) {
    await device.page.waitForTimeout(50);
  }
  // The running program locks its database, so the test reads a copy.
  const copy = temporaryFolder(t);
  cpSync(join(userDataPath, "store"), copy, { recursive: true });
  const files = readdirSync(copy).map((name) => readFileSync(join(copy, name), "latin1"));
  assert.ok(!files.some((content) => content.includes(email)));
  const database = new DatabaseSync(join(copy, "records.sqlite"));
  t.after(() => database.close());
  const countIn = (name: string) =>
    database.prepare(`SELECT count(*) AS count FROM "${name}.${name}"`).get()!.count;
  assert.deepEqual(["hosts", "ssh_configs", "identities"].map(countIn), [0, 0, 0]);

  service.answerNext("sync");
  await device.ask("EMAIL_SIGN_UP", { email: "bob@example.com", password });
  await saveHost(device, { label: "bob", address: "192.0.2.2" });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  const other = await startDevice(t, service);
  await settled(other);
  await other.ask("LOGIN", { username: "bob@example.com", password, rememberPassword: true });
  await other.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await device.showsHosts("bob");
  await other.showsHosts("bob");
});

const syncedHosts = async (device: Device): Promise<HostFields[]> => {
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  return device.page.evaluate(() => storeForUi.store.getState().entities.hosts);
};

test("an edit that was made offline undoes nothing that others have edited since", async (t) => {
  const service = await startTestCloud(t);
  const relay = await startTcpRelay(t, Number(new URL(service.address).port));
  const line = { address: `http://127.0.0.1:${relay.port}` };
  const [here, there] = await Promise.all([startDevice(t, service), startDevice(t, line)]);
  await Promise.all([settled(here), settled(there)]);
  await here.ask("EMAIL_SIGN_UP", { email, password });
  await saveHost(here, { label: "old", address: "old" });
  await there.ask("LOGIN", { username: email, password, rememberPassword: true });
  const [host] = await syncedHosts(here);
  const [theirs] = await syncedHosts(there);

  relay.refuse();
  await saveHost(there, { ...theirs, label: "renamed" });
  await there.program.quit();
  await saveHost(here, { ...host, address: "new" });
  await syncedHosts(here);

  relay.release();
  const again = await startDevice(t, line, { userDataPath: there.program.userDataPath });
  await settled(again);
  for (const device of [again, here]) {
    const hosts = await syncedHosts(device);
    assert.deepEqual(
      hosts.map(({ label, address }) => [label, address]),
      [["renamed", "new"]],
    );
  }
});

test("a new host replaces no other after the data folder was put back from a copy", async (t) => {
  const service = await startTestCloud(t);
  const relay = await startTcpRelay(t, Number(new URL(service.address).port));
  const line = { address: `http://127.0.0.1:${relay.port}` };
  const first = await startDevice(t, line);
  await settled(first);
  await first.ask("EMAIL_SIGN_UP", { email, password });
  await syncedHosts(first);
  await first.program.quit();
  const copy = temporaryFolder(t);
  cpSync(first.program.userDataPath, copy, { recursive: true });

  const second = await startDevice(t, line, { userDataPath: first.program.userDataPath });
  await settled(second);
  await saveHost(second, { label: "made since", address: "192.0.2.1" });
  await syncedHosts(second);
  await second.program.quit();

  // Both hosts get the same local id, as the copy does not know of the first.
  relay.refuse();
  const restored = await startDevice(t, line, { userDataPath: copy });
  await settled(restored);
  await saveHost(restored, { label: "new", address: "192.0.2.2" });
  relay.release();
  const hosts = await syncedHosts(restored);
  assert.deepEqual(hosts.map(({ label }) => label).sort(), ["made since", "new"]);
});
