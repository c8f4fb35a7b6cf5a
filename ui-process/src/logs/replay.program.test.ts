/*
 * Records sessions on the first device and replays them there and on the second, comparing
 * replays, files and stored entries with what the sessions showed. The devices, the service and
 * the relay in front of its downloads come from startTwoDevices and are shared by all subtests.
 * Signing in happens between the first subtest and the rest, so their order matters. Closing a tab
 * ends its recording, and the tests wait for the upload before they look for the log elsewhere.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import { layCable } from "#testing/serial-cable.ts";
import {
  filesIn,
  filesWith,
  logRow,
  openLog,
  showLogs,
  switchAutocomplete,
  untilEntry,
  untilPrompt,
  untilUploaded,
} from "#testing/session-logs.ts";
import { button } from "#testing/sign-in.ts";
import { dropSessions } from "#testing/sshd.ts";
import { runOnce, tabsOf, untilEqual, untilTabsAre } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  pauseTyping,
  terminalText,
  untilConnected,
  untilDropped,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";

import { closeTab, markOf, startTwoDevices } from "./test-devices.ts";

/**
 * Must be a word that nothing else writes, because the test searches whole folders for it.
 */
const PLANTED = "planted42word";
/**
 * Each character takes two columns and three or four bytes, which tests that output is cut and
 * joined without splitting one.
 */
const WIDE_LINE = "漢字かな🙂".repeat(6);

/** Has the terminal lose its session, and go on in a new one at the user's key. */
async function reconnect(
  page: Page,
  sshd: Parameters<typeof dropSessions>[0],
  untilReady: (page: Page) => Promise<unknown> = untilPrompt,
): Promise<void> {
  // The order matters: Enter starts a new session only once the terminal has noticed the loss of
  // the old one.
  await dropSessions(sshd);
  await untilDropped(page);
  await pauseTyping(page);
  await page.keyboard.press("Enter");
  await untilConnected(page);
  await pauseTyping(page);
  // Being connected doesn't mean that the shell is ready for a command, so the caller may name the
  // sign to wait for. The default is the prompt.
  await untilReady(page);
}

test("sessions are recorded, listed and replayed on two devices", async (t) => {
  const { folder, storeLine, owner, first, second, page, here, there, nameOf, signIn, connect } =
    await startTwoDevices(t);
  // Returns as soon as the keys are sent. The flood would never give runOnce an end to wait for
  // within the test.
  const type = (command: string) => page.keyboard.type(`${command}\n`);

  await t.test("without an account a session is listed, but neither recorded nor bookmarked", async () => {
    await showLogs(page);
    await page.getByText("Logs will appear here").waitFor();
    await page.keyboard.press("Control+L");
    await untilConnected(page);
    await untilEntry(page, "Local Terminal", "UNKNOWN");
    await closeTab(page);
    await showLogs(page);
    await logRow(page, "Local Terminal").getByText("No account").waitFor();
    assert.ok(await markOf(page, "Local Terminal").isDisabled());
    // The entry has no recording and there is no account, so openSessionLog answers with the
    // account dialog in place of a replay tab.
    await logRow(page, "Local Terminal").getByRole("cell").first().dblclick({ delay: 30 });
    await page.getByText("Create account to set up your cloud vault").waitFor();
    await button(page, "go back").click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
    assert.deepEqual([await tabsOf(page).count(), filesIn(here)], [0, []]);
  });

  // Signing in has to wait until here, since the subtest above needs devices without an account.
  const { sshd, saveHost } = await signIn();

  await t.test("a replay shows what the session showed, across a reconnect, and takes no input", async () => {
    const script = join(temporaryFolder(t), "show");
    // The red word scrolls away under 900 wide lines, and the alternate screen with mouse
    // reporting is left on. The replay thus has to cope with a session that was dropped in that
    // state.
    writeFileSync(
      script,
      `printf '\\033[31m${PLANTED}\\033[0m\\n'
       yes ${WIDE_LINE} | head -n 900
       printf '\\033[?1049h\\033[2J\\033[H\\033[?1000hfull screen'`,
    );
    await connect(await saveHost("colours"));
    await type(`sh ${script}`);
    await untilTerminalSays(page, "full screen");
    await reconnect(page, sshd);
    // The sum is worked out by the shell, so again2 appears in its output but not in the typed
    // command.
    await runOnce(page, "echo again$((1 + 1))");
    await untilTerminalSays(page, /=again2=end\n.+/);
    // A replay always begins a new line at a reconnect, which may leave an empty one.
    const linesOf = async (page: Page) => (await terminalText(page)).replaceAll("\n\n", "\n");
    // Both sides of the comparison go through linesOf, so "a\n\nb" in the replay equals "a\nb" in
    // the session.
    const shown = await linesOf(page);
    // Taken while the tab is open, because the terminal is looked up in the pool of live ones. The
    // handle keeps the WeakRef alive, not the terminal, so it doesn't disturb the check for a leak
    // below.
    const closed = await page.evaluateHandle(
      () => new WeakRef(singletonsForUi.mediatorPool.values().next().value!.terminalApi),
    );
    await closeTab(page);
    await untilUploaded(page, "colours");

    for (const { page: viewer } of [first, second]) {
      await untilUploaded(viewer, "colours");
      await showLogs(viewer);
      await logRow(viewer, "colours")
        .getByText(/^127\.0\.0\.1・./)
        .waitFor();
      await logRow(viewer, "colours")
        .getByText(/^\d\d:\d\d - \d\d:\d\d/)
        .waitFor();
      await openLog(viewer, "colours");
      await untilEqual(() => linesOf(viewer), shown);
      assert.match(await tabsOf(viewer).ariaSnapshot(), /Log: colours, /);
      await untilTerminalHasFocus(viewer);
      // The replay must ignore this text, which the second comparison with shown confirms.
      await viewer.keyboard.type("typed\n");
      await viewer.keyboard.press("Control+Shift+F");
      await viewer.getByLabel("Search terminal").fill(PLANTED);
      // The selection is the search's match, so the word is still within reach above the 900
      // lines.
      await viewer.waitForFunction(
        (word) => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.getSelection() === word,
        PLANTED,
      );
      assert.equal(await linesOf(viewer), shown);
      await closeTab(viewer);
    }
    // Asks for a collection on each attempt, as one may come before the last reference is dropped.
    // The test fails if something goes on holding the closed terminal.
    await untilEqual(async () => {
      await page.requestGC();
      return closed.evaluate((terminal) => terminal.deref() === undefined);
    }, true);
    // Neither the service nor the devices may hold the session's text in readable form, including
    // the log that the second device downloaded.
    for (const place of [folder, first.program.userDataPath, second.program.userDataPath]) {
      assert.deepEqual(filesWith(PLANTED, place), []);
    }
  });

  await t.test("a replay leaves out what was typed into the shell at each connection", async () => {
    // Shell integration is needed for this subtest alone, so the setting is turned back at its
    // end.
    await switchAutocomplete(page, "ENABLED");
    // The prompt after the typed lines comes a moment later than the news that they have run.
    const untilIntegrated = () =>
      page.waitForFunction(() => {
        // One tab is open at this point, so the first mediator belongs to it.
        const [mediator] = singletonsForUi.mediatorPool.values();
        return (
          mediator!.isShellIntegrationSucceeded() &&
          mediator!.terminalApi.shellIntegrationBridgeAddon.isAtPrompt
        );
      });
    await connect(await saveHost("integrated"));
    await untilIntegrated();
    // Waiting for the integration again makes sure that its lines were typed in the second session
    // too, and so could appear twice in the log.
    await reconnect(page, sshd, untilIntegrated);
    await runOnce(page, "echo again$((1 + 1))");
    await closeTab(page);
    await untilUploaded(page, "integrated");
    await showLogs(page);
    await openLog(page, "integrated");
    // Waiting for again2 takes the replay past both connections before its text is checked for
    // 1049, which this test uses as the trace of the typed lines.
    assert.doesNotMatch(await untilTerminalSays(page, /=again2=end/), /1049/);
    await closeTab(page);
    await switchAutocomplete(page, "DISABLED");
  });

  await t.test("a terminal whose host has moved to another vault is recorded there", async () => {
    await connect(await saveHost("moved"));
    await runOnce(page, "echo before");
    // This copy is read before the move and still names the old vault, which is why the second
    // request lays targetState over it.
    const entity = await page.evaluate(() =>
      storeForUi.store.getState().entities.hosts.find(({ label }) => label === "moved"),
    );
    const targetState = owner.inVault("Team");
    await first.ask("MOVE_TO_VAULT", { entities: [entity], targetState });
    // Runs after the move but in the session that began before it, so it belongs in the first log.
    // The reconnect is what starts a log in the team's vault.
    await runOnce(page, "echo own");
    await reconnect(page, sshd);
    await runOnce(page, "echo after");
    // Nobody who may view the team's vault is to see what follows.
    await first.ask("MOVE_TO_VAULT", {
      entities: [{ ...entity!, ...targetState }],
      targetState: owner.inVault("Personal"),
    });
    await page.getByText("Its host has moved to another vault.").waitFor();
    // Must turn up in neither log, as the notice has already said that the host has moved.
    await runOnce(page, "echo private");
    await closeTab(page);
    // Counts a log as sent in either of two statuses, and sorts by local_id so that the results
    // line up with the expected order.
    const sentLogs = () =>
      page.evaluate(() =>
        storeForUi.store
          .getState()
          .entities.histories.filter(
            ({ label, log_status }) =>
              label === "moved" && ["UPLOAD_COMPLETE", "LOG_SYNCHRONIZED"].includes(log_status),
          )
          .sort((a, b) => a.local_id! - b.local_id!),
      );
    const vaults = async () => (await sentLogs()).map(({ encrypted_with }) => encrypted_with);
    // Two entries are expected: the first under the personal vault, whose encrypted_with is null
    // here, and the second under the team's.
    await untilEqual(vaults, [null, targetState.encrypted_with]);
    const texts = (await sentLogs()).map(async ({ session_log_data }) => {
      const { name, secretKey } = session_log_data!;
      // Reads the local file with the key from the entry, which checks what was recorded without
      // going through a replay.
      const log = readSessionLog({ path: join(here, name), key: Buffer.from(secretKey, "base64") });
      const text = Buffer.concat(await Array.fromAsync(log)).toString();
      // Takes the word between "=" and "=end", so "=own=end" gives "own".
      return text.match(/(?<==)\w+(?==end)/g);
    });
    assert.deepEqual(await Promise.all(texts), [["before", "own"], ["after"]]);
  });

  await t.test(
    "a tab closed in a flood uploads its whole log, and a cut download leaves nothing",
    async () => {
      await connect(await saveHost("flood"));
      await type("seq 1 100000000");
      // Six digits mean that at least 588,888 bytes have been printed, with far more still to
      // come.
      await untilTerminalSays(page, /\n\d{6}\n/);
      // By keyboard, which needs no aiming at a page that a flood keeps from drawing.
      await page.keyboard.press("Control+Shift+W");
      await untilTabsAre(page, []);
      await untilUploaded(second.page, "flood");
      const name = await nameOf("flood");

      await showLogs(second.page);
      // The relay has to be told before the log is opened, or the download might be over before it
      // can be held.
      const halfway = storeLine.holdAfter(200_000);
      await openLog(second.page, "flood");
      await halfway;
      const status = second.page.getByRole("status", { name: "Session log fetching" });
      await status.getByText("fetching").waitFor();
      storeLine.cut();
      await status.getByText("The log could not be downloaded.").waitFor();
      // Its tab no longer looks as if it were connecting.
      await second.page.waitForFunction(() =>
        Object.values(storeForUi.store.getState().terminals.all).every(
          ({ connectionProcess }) => connectionProcess === "error",
        ),
      );
      // The prefix also matches a partial download stored under a longer name.
      assert.deepEqual(
        filesIn(there).filter((each) => each.startsWith(name)),
        [],
      );
      // The failed replay keeps its tab, and its reconnect button fetches the log once more.
      await tabsOf(second.page).getByRole("button", { name: "reconnect-tab" }).click();
      await untilTerminalSays(second.page, /\n\d{5,}\n/);
      await closeTab(second.page);
      // Equal bytes show that the second attempt brought the whole recording, not just the part on
      // the screen.
      assert.ok(readFileSync(join(there, name)).equals(readFileSync(join(here, name))));
    },
  );

  await t.test("Telnet and serial sessions are recorded from their first byte", async (t) => {
    // Greets each client at once, so the text arrives with the very start of the session.
    // Discarding the input lets the socket run on, and the error handler keeps a broken connection
    // from ending the test process.
    const server = createServer((socket) =>
      socket
        .on("error", () => {})
        .resume()
        .write("over Telnet"),
    );
    // Port 0 leaves the choice to the system, so the port can be read only after listening has
    // begun.
    await once(server.listen(0, "127.0.0.1"), "listening");
    t.after(() => server.close());
    const { ours, theirs } = await layCable(t);
    const telnet_config = { port: (server.address() as AddressInfo).port };
    const sessions: [label: string, text: string, connection: object][] = [
      [
        "switch",
        "over Telnet",
        { protocol: "telnet", host: { label: "switch", address: "127.0.0.1", telnet_config } },
      ],
      ["Serial", "over a cable", { protocol: "serial", serialOptions: { path: ours, baudRate: 9600 } }],
    ];
    for (const [label, text, connection] of sessions) {
      // Opens the connection by an action with its settings inline, so neither kind needs a saved
      // host.
      await page.evaluate(
        (payload) =>
          storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
        { windowId: 3, connections: [{ connection, connectionOrigin: "Test" }] },
      );
      await untilConnected(page);
      // The Telnet server speaks first by itself, but the cable needs a writer at its far end, and
      // the terminal must be connected by then.
      if (label === "Serial") writeFileSync(theirs, text);
      await untilTerminalSays(page, text);
      const name = await nameOf(label);
      // Shows that the recording is on disk while the session is still open.
      await untilEqual(() => filesIn(here).includes(name), true);
      await closeTab(page);
      await untilUploaded(page, label);
      await showLogs(page);
      await openLog(page, label);
      await untilTerminalSays(page, text);
      await closeTab(page);
    }
  });

  await t.test("a recording that cannot be written ends with a notice, and the session goes on", async () => {
    renameSync(here, `${here}.away`);
    writeFileSync(here, "");
    const host = await saveHost("unwritable");
    // The wait for the notice starts together with the connection, because the notice may come and
    // go before connect has finished.
    await Promise.all([page.getByText("Recording stopped: unwritable").waitFor(), connect(host)]);
    assert.equal(await runOnce(page, "echo alive"), "alive");
    // The folder can take back its name only when the file standing in its place is gone.
    rmSync(here);
    renameSync(`${here}.away`, here);
    await closeTab(page);
  });
});
