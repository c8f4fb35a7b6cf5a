/*
 * Drives the settings panel of a host in the running program, against a real SSH server and a real
 * Telnet server, and checks the stored record or the opened terminal after each edit. The subtests
 * run one after another on a single page and share its stored hosts, so their order matters: the
 * last two edit "original (1)", the copy that the duplicating subtest leaves behind. The helpers
 * at the top of the test close over that page. Edits are saved without a save button, so most
 * checks poll until the store or the terminal shows the expected value.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { Snippet, type SnippetFields } from "#shared/records/snippet.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { field, panel, storedHosts, untilSaved } from "#testing/forms.ts";
import { editRecord, pencil, saveSlidForm, slidForm, sshSection } from "#testing/host-forms.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { closeTabByButton, tabOf, untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  runInTerminal,
  untilConnected,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";

/** A real Telnet server that repeats the login it was given, and greets in Latin-1. */
async function startTelnetServer(t: TestContext): Promise<number> {
  // telnetd starts this script in place of the system's login program, so the test needs no system
  // account and sees exactly which name and password arrived.
  const login = join(temporaryFolder(t), "login");
  // The doubled backslashes reach the shell as \374 and \337, which printf turns into the single
  // bytes for ü and ß in Latin-1. The last read keeps the script running, and the session open,
  // until more input comes.
  const script = `#!/bin/sh
    printf 'login: '; read name
    printf 'Password: '; read password
    printf "<gr\\374\\337 $name $password>"; read end`;
  // The file must be executable, since telnetd runs it directly.
  writeFileSync(login, script, { mode: 0o700 });
  const server = createServer((socket) => {
    // Each connection gets its own telnetd, with the socket as its standard input and output, the
    // way inetd would start it.
    const telnetd = spawn("/usr/sbin/telnetd", ["-E", login], { stdio: [socket, socket, "inherit"] });
    t.after(() => telnetd.kill());
    // The child holds its own copy of the descriptor. Dropping this one leaves telnetd as the sole
    // owner, so Node neither reads bytes meant for it nor keeps the connection open after it
    // exits.
    socket.destroy();
  }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await once(server, "listening");
  return (server.address() as AddressInfo).port;
}

// The subtests are awaited in turn, because they all operate the same panel and keyboard focus.
test("the cards of the protocols", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);

  // The assertion only quiets the type checker: the result is undefined when no host has the
  // label, and the removal test below waits for exactly that.
  const stored = async (label: string) => (await storedHosts(page)).find((host) => host.label === label)!;
  const button = (name: string) => panel(page).getByRole("button", { name, exact: true });
  const menuItem = (name: string) => page.getByRole("menuitem", { name, exact: true });
  // Reads the cards in document order, as the first word of each label: "Telnet config form" gives
  // "Telnet", and the SSH card gives "Ssh".
  const cards = () =>
    panel(page)
      .locator("[role=form]")
      .evaluateAll((forms) => forms.map((form) => form.ariaLabel!.split(" ")[0]));
  async function removeProtocol(title: string): Promise<void> {
    await button(`${title} options`).click();
    await menuItem("Remove Protocol").click();
  }
  // Waits for the save first, so the connection does not race with it. The double-click test at
  // the end leaves this wait out on purpose.
  async function connectFromPanel(): Promise<void> {
    await untilSaved(page);
    await button("Connect").click();
    await untilConnected(page);
  }
  async function closeTerminal(title: string): Promise<void> {
    await closeTabByButton(tabOf(page, title));
    await tabOf(page, title).waitFor({ state: "detached" });
  }

  await t.test("a host that swaps SSH for Telnet logs in there, with its charset and colours", async (t) => {
    const port = await startTelnetServer(t);
    // The port and the user name belong to the SSH settings. Had they survived the swap, the
    // greeting further down would not name "ada".
    await saveHostAt(page, "switch", 2201, { username: "former" });
    await editRecord(page, "switch");
    await button("Add Telnet").click();
    await removeProtocol("SSH");
    await untilEqual(cards, ["Telnet"]);
    await panel(page).getByLabel("Telnet port").fill(String(port));
    await field(page, "Username").fill("ada");
    await field(page, "Password").fill("secret");
    await button("Select Charset").click();
    await slidForm(page, "Select Charset").getByText("ISO-8859-1", { exact: true }).click();
    await slidForm(page, "Select Charset").waitFor({ state: "detached" });
    await panel(page).getByRole("option").click();
    await page.locator("[data-right-slider]").getByText("Dracula").click();
    await page.locator("[data-right-slider]").getByText("Dracula").waitFor({ state: "detached" });
    await connectFromPanel();
    // The greeting proves three things at once: the Telnet port was used, both credentials were
    // sent, and the bytes were decoded as ISO-8859-1. Read as UTF-8, they would not give "ü" and
    // "ß".
    await untilTerminalSays(page, "<grüß ada secret>");
    // Takes the first terminal in the pool, so no terminal of an earlier step may still be open
    // here.
    const background = await page.evaluate(
      () => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.options.theme?.background,
    );
    // This is the background colour of the Dracula theme, compared without regard to the case of
    // its hex digits.
    assert.equal(background?.toLowerCase(), "#282a36");
    await closeTerminal("switch");
    // A removed protocol is stored as null, not as an empty object, which would count as present.
    assert.equal((await stored("switch")).ssh_config, null);
  });

  await t.test("a protocol that is removed and added again comes last, and starts empty", async () => {
    // Both the port and the credentials are filled, so anything left over after removing and
    // adding again would show up.
    const config = { port: 2202, identity: { is_visible: false, username: "old", password: "gone" } };
    const host = new Host({ label: "both", address: "b.example", ssh_config: config, telnet_config: {} });
    await saveRecord(page, "SAVE_HOST", { host });
    await editRecord(page, "both");
    await removeProtocol("SSH");
    await button("Add SSH").click();
    // Removing SSH moves it to the end of the order, from ssh, telnet to telnet, ssh, and adding
    // it again keeps that place.
    await untilEqual(cards, ["Telnet", "Ssh"]);
    await untilSaved(page);
    const { ssh_config } = await stored("both");
    // The strict comparison tells null from undefined, so this also fails if ssh_config itself is
    // missing.
    assert.deepEqual([ssh_config?.port, ssh_config?.identity], [null, null]);
    // The box shows only the record's own port. The port in effect is merely its placeholder, so
    // the value stays empty.
    assert.equal(await sshSection(page).getByLabel("SSH port").inputValue(), "");
    // One Tab must lead from the port to the user name, without stopping at the options button
    // that stands to the right of the port.
    await sshSection(page).getByLabel("SSH port").press("Tab");
    assert.ok(await sshSection(page).locator("[placeholder=Username]:focus").isVisible());

    await removeProtocol("SSH");
    await removeProtocol("Telnet");
    // With both protocols gone the button no longer names one, and opens a menu instead of adding
    // directly.
    await button("Add protocol").click();
    await menuItem("Telnet").click();
    await untilEqual(cards, ["Telnet"]);
    await untilSaved(page);
    const after = await stored("both");
    assert.deepEqual([after.ssh_config, Boolean(after.telnet_config)], [null, true]);
  });

  await t.test("a chosen key logs in, and Mosh carries the session once it is enabled", async () => {
    await saveHostAt(page, "roaming", sshd.port, { username: ownUserName });
    await editRecord(page, "roaming");
    await button("Key, Certificate, FIDO2").click();
    await menuItem("Key").click();
    await field(page, "Key").click();
    await page.getByRole("option", { name: `key for ${sshd.port}` }).click();
    await button("Show more").click();
    await sshSection(page).getByRole("button", { name: /^Mosh/ }).click();
    await page.getByRole("menuitemradio", { name: "Mosh Enabled" }).click();
    // The command field is shown only while Mosh is on, so its appearance means that the choice
    // has reached the edited record.
    await sshSection(page).getByLabel("Mosh server command").waitFor();
    await connectFromPanel();
    await untilTerminalHasFocus(page);
    // Asks for the name of the shell's parent process. The typed line contains "parent-$(ps", so
    // the echo of the typing cannot satisfy the wait for "parent-mosh-server".
    await page.keyboard.type("echo parent-$(ps -o comm= -p $PPID)\n");
    await untilTerminalSays(page, "parent-mosh-server");
    await page.keyboard.type("exit\n");
    await tabOf(page, "roaming").waitFor({ state: "detached" });
  });

  await t.test("repeated credentials become one identity, and its picker offers the others", async () => {
    await saveRecord(
      page,
      "SET_IDENTITY",
      new Identity({ label: "audit", username: "au", is_visible: true }),
    );
    // Two hosts with equal credentials are what brings up the notice about reuse.
    for (const label of ["left", "right"])
      await saveHostAt(page, label, 22, { username: "me", password: "pw" });
    await editRecord(page, "left");
    await sshSection(page).getByText("2 hosts reuse credentials.").waitFor();
    await button("Create an identity").click();
    // The caret is not in the user name, which is filled in.
    const label = slidForm(page, "New Identity").getByPlaceholder("Label");
    // Typing goes through a locator that matches only the focused element, so the test stalls and
    // fails if the slider opens with the caret elsewhere.
    await label.and(page.locator(":focus")).pressSequentially("merged");
    await saveSlidForm(page, "New Identity");
    await panel(page).getByLabel("Identity field", { exact: true }).and(page.locator(":focus")).waitFor();
    const identities = async () =>
      Promise.all(["left", "right"].map(async (label) => (await stored(label)).ssh_config?.identity?.label));
    // Only "left" is open in the panel, yet the new identity must replace the credentials of
    // "right" as well.
    await untilEqual(identities, ["merged", "merged"]);

    await panel(page).getByLabel("Identity field", { exact: true }).click();
    // A locator is looked up anew at each use, so this one follows the focus from row to row.
    const identityRow = slidForm(page, "Select Identity").getByRole("listitem").and(page.locator(":focus"));
    const search = slidForm(page, "Select Identity").getByPlaceholder("Search");
    await search.and(page.locator(":focus")).press("ArrowDown");
    await identityRow.filter({ hasText: "audit" }).press("Enter");
    // Choosing another identity touches the edited host alone; "right" keeps the merged one.
    await untilEqual(identities, ["audit", "merged"]);
    await button("Clear Identity field").click();
    // Clearing stores no identity at all, so the optional chain yields undefined for "left".
    await untilEqual(identities, [undefined, "merged"]);
    const kept = await page.evaluate(() => storeForUi.store.getState().entities.identities);
    // Detaching an identity from a host must not delete it. Hidden identities are left out, a
    // missing password counts as null in whatever form it is stored, and sorting makes the order
    // in the store irrelevant.
    assert.deepEqual(
      kept
        .filter(({ is_visible }) => is_visible)
        .map(({ label, password }) => [label, password || null])
        .sort(),
      [
        ["audit", null],
        ["merged", "pw"],
      ],
    );
  });

  await t.test("a startup command is cleared and typed anew, however the save falls in between", async () => {
    const entity = new Snippet({ label: "old", script: "date" });
    const startup_snippet = await saveRecord<SnippetFields>(page, "SET_SNIPPET", entity);
    await saveHostAt(page, "command", 22, {}, { startup_snippet });
    await editRecord(page, "command");
    const command = panel(page).locator("input[name=snippet]");
    await command.click();
    await command.locator("..").getByRole("button", { name: "Clear" }).click();
    // Puts a save between clearing and typing. At that moment the saved record has no snippet, and
    // the row must still stay on the page with its focus.
    await untilSaved(page);
    // Nine keys at 100 ms each stretch the typing over almost a second, so a save may also fall in
    // the middle of it. The keys go to whatever has the focus.
    await page.keyboard.type("uptime -p", { delay: 100 });
    // Leaving the field is what turns the typed text into a snippet.
    await page.keyboard.press("Tab");
    await untilEqual(async () => (await stored("command")).ssh_config?.startup_snippet?.script, "uptime -p");
  });

  await t.test("the panel's menu duplicates and removes its host", async () => {
    await saveHost("original");
    await editRecord(page, "original");
    await button("Three dots button").click();
    await menuItem("Duplicate").click();
    await card(page, "original (1)").waitFor();
    // The panel still belongs to the original after duplicating, so Remove deletes that host and
    // spares the copy.
    await button("Three dots button").click();
    await menuItem("Remove").click();
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
    await untilEqual(() => stored("original"), undefined);
    await card(page, "original").waitFor({ state: "detached" });
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await panel(page).waitFor({ state: "hidden" });
  });

  await t.test("a panel that is opened again while it slides away comes back", async () => {
    await editRecord(page, "original (1)");
    // Playwright hovers only over an element that has stopped moving, so this waits until the
    // panel has slid in.
    await button("Show more").hover();
    // Both clicks are made inside the page, since the second must come within the slide's 200 ms.
    await button("close-form").evaluate(
      async (close: HTMLElement, edit) => {
        close.click();
        // One frame passes between the clicks, so that closing has begun before the pencil is
        // pressed.
        await new Promise(requestAnimationFrame);
        (edit as HTMLElement).click();
      },
      await pencil(page, "original (1)").elementHandle(),
    );
    // Succeeds only if the panel has come to rest in view again; closing it once more then shows
    // that it still responds.
    await button("Show more").hover();
    await button("close-form").click();
    await panel(page).waitFor({ state: "hidden" });
  });

  await t.test("a double click connects with what was typed into the panel a moment ago", async () => {
    await editRecord(page, "original (1)");
    await button("Show more").click();
    // Names under .invalid never resolve, so a connection made with the saved address instead of
    // the one typed last would fail.
    await field(page, "IP or Hostname").fill("nowhere.invalid");
    await sshSection(page)
      .getByRole("button", { name: /^Agent Forwarding/ })
      .click();
    await page.getByRole("menuitemradio", { name: "Agent Forwarding Enabled" }).click();
    await panel(page)
      .getByRole("button", { name: /^Backspace/ })
      .click();
    await page.getByRole("menuitemradio", { name: "Backspace Ctrl+H" }).click();
    await untilSaved(page);
    // No wait for the save stands between this and the double click, which is the point of the
    // test.
    await field(page, "IP or Hostname").fill("127.0.0.1");
    await card(page, "original (1)").dblclick();
    await untilConnected(page);
    assert.match(await runInTerminal(page, "echo $SSH_AUTH_SOCK"), /agent/);

    // Without canonical mode, head receives the single byte at once instead of after Enter. od
    // prints it as " 08", and sed replaces the leading space, giving "key-08". The typed line
    // holds "ready-$?", so only the output can match "ready-0".
    await page.keyboard.type("stty -icanon; echo ready-$?; head -c1 | od -An -tx1 | sed s/^./key-/\n");
    // Backspace must wait until head is reading, or the shell's own line editor would take the
    // key.
    await untilTerminalSays(page, "ready-0");
    await page.keyboard.press("Backspace");
    await untilTerminalSays(page, "key-08");
  });
});
