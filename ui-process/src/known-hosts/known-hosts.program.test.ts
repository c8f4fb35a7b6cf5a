/*
 * Runs the whole program through the life of known hosts: import, conversion to hosts, use in a
 * connection, replacement and removal. Two SSH servers and a temporary home folder supply the keys
 * and files. The subtests share one window and its store, so they depend on their order: later
 * ones use the entries that the first imports, and the last count includes what the earlier ones
 * added.
 */
import assert from "node:assert/strict";
import { mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { WELCOME_FLOW_SEEN_AT } from "#shared/device-settings/welcome-flow.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { connectionFlow, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { card, drawnLabels, grid } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

test("known hosts", async (t) => {
  const key = makeSshKey(t, "ed25519");
  // Both servers accept the same user key, so the host key alone decides which connection goes
  // through.
  const startServer = () => startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`]);
  const [trusted, revoked] = [await startServer(), await startServer()];
  const nameOf = ({ port }: { port: number }) => `[127.0.0.1]:${port}`;
  const home = temporaryFolder(t);
  mkdirSync(join(home, ".ssh"));
  // These lines make six entries: two names in the first, two in the second, and one in each of
  // the last two. The hashed line hides its name and is the one reported as skipped.
  const lines = [
    `${nameOf(trusted)},web.example ${trusted.hostKey} a comment`,
    `2001:470::1,[2001:470::2]:2222 ${trusted.hostKey}`,
    `|1|c2FsdA==|ZGlnZXN0 ${trusted.hostKey}`,
    `${nameOf(revoked)} ${revoked.hostKey}`,
    `@revoked * ${revoked.hostKey}`,
  ];
  writeFileSync(join(home, ".ssh/known_hosts"), lines.join("\n"));
  writeFileSync(join(home, ".ssh/huge"), "");
  // Truncating to a greater length extends the file without writing its content. 11 * 2 ** 20 is
  // 11,534,336 bytes, which is above 10 MB in decimal and in binary units.
  truncateSync(join(home, ".ssh/huge"), 11 * 2 ** 20);

  const userDataPath = temporaryFolder(t);
  // Each value is itself a JSON text within the JSON file, hence the two rounds of `stringify`.
  // `hosts_keys` supplies the one older entry, which is not among the store's records.
  const settings = {
    [WELCOME_FLOW_SEEN_AT]: JSON.stringify(new Date()),
    hosts_keys: JSON.stringify({ "[10.1.2.3]:2200": "a fingerprint" }),
  };
  writeFileSync(join(userDataPath, "device-settings.json"), JSON.stringify(settings));

  const page = await (await startProgram(t, { userDataPath, env: { HOME: home } })).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  // The action crosses into the page as JSON text, so a record in it arrives as a plain object.
  // `void` keeps the result of the dispatch from being sent back.
  const dispatch = (action: object) =>
    page.evaluate((plain) => void storeForUi.store.dispatch(JSON.parse(plain)), JSON.stringify(action));
  const showScreen = () => dispatch({ type: "OPEN_TAB", payload: "/knownhosts", meta: { scope: "local" } });
  const stored = () => page.evaluate(() => storeForUi.store.getState().entities.knownHosts);
  const importFile = async (name: string) => {
    await page.getByRole("button", { name: "Import" }).click();
    await page.getByRole("dialog").getByText(name, { exact: true }).dblclick();
  };
  const menuOf = async (label: string) => {
    await card(page, label).click({ button: "right" });
    return page.getByRole("menuitem");
  };

  await t.test("a file is imported once, however often it is chosen", async () => {
    await showScreen();
    await card(page, "[10.1.2.3]:2200").waitFor();
    await importFile("known_hosts");
    await page.getByText("Imported 6 known hosts. Skipped 1 hashed line.").waitFor();
    await importFile("known_hosts");
    await page.getByText("No new known hosts were found.").waitFor();
    await card(page, "web.example").waitFor();
    // Six imported entries and the older one. Duplicates from the second import would raise the
    // number.
    assert.equal((await drawnLabels(page)).length, 7);

    await importFile("huge");
    await page.getByText("The file is larger than 10 MB.").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Open search" }).click();
    await page.keyboard.type("nothing");
    await page.getByText("No results found").waitFor();
    // The search is emptied because the next subtest selects everything that the grid shows.
    await page.getByRole("searchbox").fill("");
  });

  await t.test("every entry that names one machine becomes a host", async () => {
    // With all seven entries selected first, a right-click on one of them opens the menu for the
    // whole selection.
    await grid(page).press("Control+a");
    await (await menuOf("web.example")).getByText("Convert to Host").click();
    await page.waitForFunction(() => storeForUi.store.getState().entities.hosts.length >= 6);
    const hosts = await page.evaluate(() => storeForUi.store.getState().entities.hosts);
    // Seven entries give six hosts, because `*` names no machine. `[2001:470::2]:2222` is split
    // into address and port, and a name without a port gets 22. Sets are compared, since the order
    // of the hosts does not matter.
    assert.deepEqual(
      new Set(hosts.map(({ address, ssh_config }) => `${address} ${ssh_config?.port}`)),
      new Set([
        `127.0.0.1 ${trusted.port}`,
        `127.0.0.1 ${revoked.port}`,
        "10.1.2.3 2200",
        "web.example 22",
        "2001:470::1 22",
        "2001:470::2 2222",
      ]),
    );
  });

  await t.test("an imported key is trusted without a question, and a revoked one is refused", async () => {
    const entity = new SshKey({ label: "test", private_key: key.privateKey });
    const ssh_key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", { entity });
    const connect = async ({ port }: { port: number }) => {
      const ssh_config = { port, identity: { username: ownUserName, is_visible: false, ssh_key } };
      const host = new Host({ address: "127.0.0.1", ssh_config });
      await openHosts(page, await saveRecord<HostFields>(page, "SAVE_HOST", { host }));
    };
    await connect(trusted);
    // Nothing here answers a question about the host key, so the wait ends only if the imported
    // key was enough.
    await untilConnected(page);
    await connect(revoked);
    await connectionFlow(page)
      .getByText(/revoked/i)
      .first()
      .waitFor();
    // The server's log shows that no login got through, which the message in the window alone
    // would not prove.
    assert.ok(!revoked.log.some((line) => line.includes("Accepted")));
  });

  await t.test("accepting another key for a name keeps what was revoked for it", async () => {
    // The name is the same `*` that the revoked entry has, so a replacement that looked at names
    // alone would remove that entry too.
    await dispatch({
      type: "REPLACE_KNOWN_HOST",
      payload: new KnownHost({ hostnames: "*", key: trusted.hostKey }),
    });
    // The new entry has to be in the store before the check below, which would otherwise pass on
    // the state from before the replacement.
    await page.waitForFunction(() =>
      storeForUi.store
        .getState()
        .entities.knownHosts.some(({ hostnames, marker }) => hostnames === "*" && !marker),
    );
    assert.ok((await stored()).some(({ marker }) => marker === "@revoked"));
  });

  await t.test("records and older entries are removed together, but none of a view-only vault", async () => {
    await showScreen();
    for (const action of teamActions({ Team: "Editor", Audit: "Member" })) await dispatch(action);
    const viewed = new KnownHost({ hostnames: "viewed.example", key: trusted.hostKey, ...placedIn(2) });
    await dispatch({ type: "ADD_KNOWN_HOST", payload: viewed });
    // Converting leaves the entry itself in place, so it is offered even where sharing, moving and
    // removing are not.
    assert.deepEqual(await (await menuOf("viewed.example")).allTextContents(), ["Convert to Host"]);
    await page.keyboard.press("Escape");
    // This goes straight to the store, past the menu that offers no removal, and the last check of
    // this subtest still expects `viewed.example` to be there.
    await dispatch({
      type: "DELETE_KNOWN_HOSTS",
      payload: (await stored()).filter(({ is_shared }) => is_shared),
    });

    await (await menuOf("web.example")).getByText("Move to").waitFor();
    assert.equal(await page.getByText("Copy to").count(), 0);
    await page.keyboard.press("Escape");
    // Adds the older entry to the selected `web.example`, which makes the two that the question
    // counts: one stored record and one entry from the settings.
    await card(page, "[10.1.2.3]:2200").click({ modifiers: ["Control"] });
    await (await menuOf("web.example")).getByText("Remove").click();
    await page.getByText("Are you sure you want to remove 2 known hosts?").waitFor();
    await page.getByRole("button", { name: "Remove" }).click();
    await card(page, "web.example").waitFor({ state: "detached" });
    const left = await drawnLabels(page);
    // Seven entries after the import, one more for the accepted `*` and one for `viewed.example`
    // make nine; removing two leaves seven.
    assert.deepEqual([left.length, left.includes("viewed.example")], [7, true]);
  });
});
