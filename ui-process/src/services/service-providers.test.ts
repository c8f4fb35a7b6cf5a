/*
 * Runs a window's service providers in a browser page, with an orchestrator that supplies the
 * service hosts and two SSH servers to log in to. The page does the work through its global
 * functions, and the strings they return are compared here. The steps share one page and one
 * orchestrator, so the count of hosts near the end depends on the sessions before it.
 */
import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { DeviceSettings } from "#shared/device-settings/device-settings.ts";
import { SettingsFile } from "#shared/node/settings-file.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { openServedPage } from "#testing/browser-page.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { NodeProcessOrchestrator } from "../../../main-process/utility-processes/node-process-orchestrator.ts";
import type {} from "./service-providers.page.ts";

test("a page runs local shells, remote shells behind others, and reads files", async (t) => {
  const { userDataPath } = useTestEnvironment(t);
  const orchestrator = new NodeProcessOrchestrator({
    runner: { run: () => ({}) as never },
    dispatch() {},
    settingsFile: new SettingsFile(userDataPath, new DeviceSettings()),
  });
  t.after(() => orchestrator.closeAllProcesses());
  const [near, far] = connectedLinks();
  orchestrator.serve(far);
  const main = near.use<UtilityProcesses>(UTILITY_PROCESSES_MODULE);
  const { page, pages } = await openServedPage(t, join(import.meta.dirname, "service-providers.page.ts"));
  orchestrator.connectPages(pages);
  // This must be there before the page borrows its first host, because borrow calls it by this
  // name.
  await page.exposeFunction("requestServiceProcess", () => main.requestServiceProcess());

  const key = makeSshKey(t, "ed25519");
  const folder = temporaryFolder(t);
  // The folder serves twice: its file lets the key in at both servers, and its listing is compared
  // further down.
  writeFileSync(join(folder, "authorized"), key.publicKey);
  const config = [`AuthorizedKeysFile ${join(folder, "authorized")}`];
  const [jump, target] = [await startSshd(t, config), await startSshd(t, config)];
  const identity = { ssh_key: { private_key: key.privateKey } };
  const jumpHost = new Host({ local_id: 1, ...testHost(jump.port, { identity }) });
  // The chain names the jump host by its local_id alone; the facade finds the record among the
  // hosts given to openProviders.
  const host = new Host({
    local_id: 2,
    ...testHost(target.port, { identity, host_chain: { hosts_chain: [{ local_id: 1 }] } }),
  });
  await page.evaluate((hosts) => openProviders(hosts), [jumpHost, host] as HostFields[]);

  const local = await page.evaluate(() => runInShell("local", null, "echo $((6 * 7))"));
  // The last string is the output. A local shell has no host key to ask about, so only its end is
  // reported.
  assert.deepEqual(local.slice(0, -1), ["finished", "disconnected"]);
  assert.match(local.at(-1)!, /42\r\n/);

  const remote = await page.evaluate(
    (host) => runInShell("ssh", host, "echo $((6 * 7))"),
    host as HostFields,
  );
  // The order shows the route: the jump host is reached and its key checked before the target's
  // turn comes. Neither key is known, hence "notfound" twice.
  assert.deepEqual(remote.slice(0, -1), [
    `on to 127.0.0.1:${jump.port}`,
    `127.0.0.1:${jump.port} notfound`,
    `on to 127.0.0.1:${target.port}`,
    `127.0.0.1:${target.port} notfound`,
    "finished",
    "disconnected",
  ]);
  assert.match(remote.at(-1)!, /42\r\n/);

  const files = await page.evaluate(([host, path]) => listFiles(host, path), [jumpHost, folder] as const);
  assert.deepEqual(files, ["authorized"]);

  // Only the type is checked, as the ports depend on the machine.
  assert.ok(Array.isArray(await page.evaluate(() => listSerialPorts())));
  // A borrowed host exits with its session, which leaves the window's own and the spare one.
  while (readdirSync(userDataPath).filter((name) => name.startsWith("app.")).length !== 2) await delay(20);

  // After a logout the window gets a new host.
  await orchestrator.closeAllProcesses();
  // An SSH shell needs the window's own host. Its link has closed, so the provider has dropped
  // that client and borrows again.
  const later = await page.evaluate((host) => runInShell("ssh", host, "echo later"), jumpHost as HostFields);
  assert.match(later.at(-1)!, /later\r\n/);
});
