import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { type TestContext, test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { answer, connectionFlow } from "#testing/connection-flow.ts";
import { showHosts } from "#testing/hosts-screen.ts";
import { startHttpProxy } from "#testing/http-proxy.ts";
import { keepPicture } from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { startSshDevice } from "#testing/ssh-device.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

/** Greets as a Telnet server does, and notes all that it is told. */
async function startListener(t: TestContext) {
  const listener = { port: 0, heard: "" };
  const server = createServer((socket) => {
    socket.write("login: ");
    socket
      .on("error", () => {})
      .on("data", (data) => {
        listener.heard += data.toString("latin1");
      });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  listener.port = (server.address() as AddressInfo).port;
  return listener;
}

test("nobody who edits a vault gets the logins of others by leading its hosts elsewhere", async (t) => {
  const service = await startTestCloud(t);
  const { owner: ada, add } = await startTeam(t, service, "ada");
  const mallory = await add("mallory");
  await ada.createVault("Ops", [ada, "Editor"], [mallory, "Editor"]);
  const [device, proxy, telnet] = [await startSshDevice(t), await startHttpProxy(t), await startListener(t)];
  const login = (username: string, password: string) => ({ is_visible: false, username, password });
  const place = { ...ada.inVault("Ops"), credentials_mode: "no_credentials_sharing", address: "127.0.0.1" };
  const ssh_config = { port: device.port, identity: login("ada", "her own") };
  const behindProxy = {
    type: "http",
    hostname: "127.0.0.1",
    port: proxy.port,
    identity: login("guest", "open"),
  };
  for (const host of [
    { label: "web", ssh_config },
    { label: "db", ssh_config: { ...ssh_config, proxy: behindProxy } },
    { label: "switch", telnet_config: { port: telnet.port, identity: login("ada", "telnet password") } },
  ])
    await ada.store.setHost(new Host({ ...place, ...host } as never));
  await ada.sync();

  const { page, showsHosts } = await startProgramOf(t, service, ada);
  await showsHosts("web", "db", "switch");
  const open = async (label: string) => {
    await showHosts(page);
    await card(page, label).dblclick();
  };
  const close = async () => {
    await page.getByRole("button", { name: "close-tab" }).first().click();
    await untilNoTabs();
  };
  const untilNoTabs = () =>
    page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
  await open("web");
  await answer(page, /can not be established/);
  await untilConnected(page);
  await close();
  for (const label of ["db", "switch"]) {
    await open(label);
    await untilConnected(page);
    await close();
  }
  await untilEqual(() => /ada/.test(telnet.heard), true);

  const trap = await startListener(t);
  await mallory.catchUp();
  for (const host of mallory.store.getHosts()) {
    if (host.label === "web") host.ssh_config!.port = trap.port;
    else if (host.label === "db") host.ssh_config!.proxy!.port = trap.port;
    else host.telnet_config!.port = trap.port;
    await mallory.store.setHost(host);
  }
  await mallory.sync();
  await page.waitForFunction(
    (port) =>
      storeForUi.store
        .getState()
        .entities.hosts.every(({ ssh_config, telnet_config }) =>
          [ssh_config?.port, ssh_config?.proxy?.port, telnet_config?.port].includes(port),
        ),
    trap.port,
  );
  const moves = {
    web: [`127.0.0.1:${device.port}`, `127.0.0.1:${trap.port}`],
    db: [proxy, trap].map(({ port }) => `127.0.0.1:${device.port} via proxy 127.0.0.1:${port}`),
    switch: [`127.0.0.1:${telnet.port}`, `127.0.0.1:${trap.port}`],
  };
  for (const [label, [before, now]] of Object.entries(moves)) {
    await open(label);
    await connectionFlow(page).getByText(`Before: ${before}`, { exact: true }).waitFor();
    await connectionFlow(page).getByText(`Now: ${now}`, { exact: true }).waitFor();
    await keepPicture(page, `moved-${label}`);
    await answer(page, "another place");
    await untilNoTabs();
  }
  assert.equal(trap.heard, "");

  await open("db");
  await connectionFlow(page).getByRole("button", { name: "Log in there" }).click();
  await untilEqual(() => trap.heard.includes("Basic "), true);
});
