/*
 * Plays one long session in the real program with Playwright, against a test cloud and a local SSH
 * server. The steps depend on each other and must keep their order: the imported hosts serve the
 * terminals, the copy and the forwarding, the log replay looks for what the snippet printed, and
 * the sharing steps need the second user who signs up in between. Both programs are listened to
 * from their start, and the last assertion demands that neither has said anything.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { freePort } from "#testing/free-port.ts";
import { chooseInCardMenu, showHosts } from "#testing/hosts-screen.ts";
import { writeFiles } from "#testing/import-files.ts";
import { card } from "#testing/lists.ts";
import { openForwardingScreen, runningMark, startDownloadServer } from "#testing/port-forwarding.ts";
import type { Program } from "#testing/program.ts";
import { openLog, showLogs, untilUploaded } from "#testing/session-logs.ts";
import { openSettings } from "#testing/settings.ts";
import { openSftpScreen, sftpPanel, untilCopiesEnd } from "#testing/sftp-screen.ts";
import { untilJoined } from "#testing/sharing.ts";
import { button, choosePassword, enter, enterMailedCode, shows, startNewcomer } from "#testing/sign-in.ts";
import { openSidePanel, pressInRow, rowOf, sidePanel } from "#testing/snippets.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import {
  closeTabByButton,
  runInPane,
  runOnce,
  splitWith,
  tabOf,
  tabsOf,
  untilTabsAre,
} from "#testing/tab-bar.ts";
import { latestLinkTo, type TeamService } from "#testing/team.ts";
import { wizard } from "#testing/team-program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  runInTerminal,
  untilConnected,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

/** Everything that a program's pages say, and whatever it has reported. */
function watchForTrouble(program: Program): () => string[] {
  // The caller gets a function and not a list, because output and crash reports are read only when
  // it is called, at the end of the day.
  const said: string[] = [];
  // Keeps every console message that is not of a verbose or debug type, plain logs included, along
  // with uncaught errors of the page.
  const watch = (page: Page) => {
    // The browser's own remarks are no trouble.
    page.on("console", (message) => /verbose|debug/.test(message.type()) || said.push(message.text()));
    page.on("pageerror", (error) => said.push(String(error)));
  };
  for (const page of program.pages()) watch(page);
  // Pages that open later, such as a settings window, are announced by the context. At least one
  // page has to be open already for the context to be found.
  program.pages()[0]!.context().on("page", watch);
  // The folder may not exist, and reading a missing folder would throw. Each file in it counts as
  // trouble by its name alone.
  const reports = join(program.userDataPath, "crash-reports");
  return () => [
    ...said,
    ...program
      .output()
      .split("\n")
      .filter((line) => line && !line.startsWith("Building the ")),
    ...(existsSync(reports) ? readdirSync(reports) : []),
  ];
}

/** From the address to the question about the import. */
async function signUp(page: Page, service: TeamService, email: string): Promise<void> {
  // Stops at the import question because the two users answer it differently: one imports her SSH
  // folder, the other puts it off.
  await enter(page, "Email", email);
  await enterMailedCode(page, service);
  await choosePassword(page);
  await button(page, "Skip").click();
  await button(page, "I work on my own").click();
}

/**
 * Waits until the dialog has left the page, so that the next step does not click into a welcome
 * flow that is still closing.
 */
async function finishWelcome(page: Page): Promise<void> {
  await button(page, "Do it later").click();
  await button(page, "Next").click();
  await button(page, "Start connecting").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

// The limit is 15 minutes for all steps together. The subtests take no context of their own, so
// the helpers inside them receive the outer one, and what they tie to it is not bound to a single
// step.
test("one day with the program, without a word on the console", { timeout: 900_000 }, async (t) => {
  const service = await startTestCloud(t);
  const home = temporaryFolder(t);
  const key = makeSshKey(t, "ed25519");
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`, "PrintMotd no"]);
  // Both names lead to the same server and differ in nothing else. The known_hosts entry has the
  // bracketed form that OpenSSH uses for a port other than 22, so the server's key is known before
  // the first connection.
  writeFiles(join(home, ".ssh"), {
    config: ["web", "db"]
      .map(
        (name) =>
          `Host ${name}\n HostName 127.0.0.1\n Port ${sshd.port}\n User ${ownUserName}\n IdentityFile ~/.ssh/key\n`,
      )
      .join(""),
    key: key.privateKey,
    known_hosts: `[127.0.0.1]:${sshd.port} ${sshd.hostKey}\n`,
  });

  // With this HOME, the program finds the folder written above as ~/.ssh, and the IdentityFile
  // path in the config leads to the generated key.
  const ada = await startNewcomer(t, service, { env: { HOME: home } });
  const { page } = ada;
  const troubleOfAda = watchForTrouble(ada.program);

  await t.test("sign up and import the SSH folder", async () => {
    await signUp(page, service, "ada@example.com");
    await button(page, "~/.ssh").click();
    await button(page, "Import to Personal").click();
    await finishWelcome(page);
    await card(page, "web").waitFor();
  });

  await t.test("connect to two hosts and split the window", async () => {
    for (const name of ["web", "db"]) {
      // Needed in the second round, when the terminal of the first host covers the list.
      await showHosts(page);
      await card(page, name).dblclick();
      await tabOf(page, name).waitFor();
      await untilConnected(page);
      await runInTerminal(page, "true");
    }
    await splitWith(page, "web", "right");
    // The command as typed does not contain 42, so finding it proves that the shell in this pane
    // has worked it out.
    assert.equal(await runInPane(page, "web", "echo $((6*7))"), "42");
  });

  await t.test("run a snippet in the terminal", async () => {
    await openSidePanel(page, "Snippets");
    await sidePanel(page).getByRole("button", { name: "New Snippet" }).click();
    await page.getByLabel("Action description").fill("Count");
    // Prints 1-2-3-4-5, which the script's own text does not contain. The replay step below
    // searches the log for the same line.
    await page.getByRole("textbox", { name: /^Script/ }).fill("seq -s - 1 5");
    await page.keyboard.press("Escape");
    await pressInRow(rowOf(sidePanel(page), "Count"), "Run");
    await untilTerminalSays(page, "1-2-3-4-5");
  });

  await t.test("copy a tree to the host", async () => {
    const [source, target] = [temporaryFolder(t), temporaryFolder(t)];
    const tree = { "site/index.html": "hello", "site/run": "#!/bin/sh" };
    writeTree(source, tree);
    await openSftpScreen(page);
    const [left, right] = [sftpPanel(page, "left"), sftpPanel(page, "right")];
    await left.goTo(source);
    await right.choose("web");
    await right.goTo(target);
    await left.dragTo(right, "site");
    // A row for the folder says nothing about the files in it, so the trees are compared only
    // after the copies have ended.
    await right.row("site").waitFor();
    await untilCopiesEnd(page);
    assert.deepEqual(readTree(target), tree);
  });

  await t.test("forward a port", async () => {
    const [port, web] = [await freePort(), await startDownloadServer(t, 1)];
    await showHosts(page);
    await openForwardingScreen(page);
    await button(page, "New forwarding").click();
    await button(page, "Continue").click();
    await page.getByRole("textbox", { name: "Local port number" }).fill(String(port));
    await page.keyboard.press("Enter");
    await button(page, "Select a host").click();
    await page.getByRole("group", { name: "Select Host" }).getByTitle("db", { exact: true }).click();
    await page.getByRole("textbox", { name: "Destination address" }).fill("127.0.0.1");
    await page.getByRole("textbox", { name: "Destination port number" }).fill(String(web.port));
    await page.keyboard.press("Enter");
    await button(page, "Done").click();
    // Until the new rule is in its panel, the list can show it beside its preview.
    await shows(page, "Edit Port Forwarding");
    await card(page, "Local Rule").dblclick();
    await runningMark(page, "Local Rule").waitFor();
    // The running mark alone would not show that data passes, so a download goes through the local
    // port.
    assert.ok(await web.throughPort(port));
  });

  await t.test("replay the log of a closed terminal", async () => {
    // The split has put both terminals into one tab, so closing the first tab leaves none.
    await closeTabByButton(tabsOf(page).first());
    await untilTabsAre(page, []);
    await showLogs(page);
    await untilUploaded(page, "web");
    await openLog(page, "web");
    const replayed = await untilTerminalSays(page, "1-2-3-4-5");
    assert.doesNotMatch(replayed, /1049/, "what the program has typed for itself does not show");
  });
  // Starts without the prepared home folder, and this user skips the import, so a "web" card on
  // this page can only come from sharing.
  const bob = await startNewcomer(t, service);
  const troubleOfBob = watchForTrouble(bob.program);

  await t.test("make a team and share a host with a second user", async () => {
    await showHosts(page);
    await chooseInCardMenu(page, "web", "Collaborate");
    const setup = wizard(page, "Set up your team");
    await setup.press("Continue");
    await setup.dialog.getByRole("radio", { name: /share one set/ }).check();
    await setup.press("Next");
    await setup.dialog.getByRole("textbox", { name: "Email" }).fill("bob@example.com");
    await page.keyboard.press("Enter");
    await setup.press("Done");
    await setup.shows("Team vault has been configured");
    await setup.press("Done");
    await setup.untilClosed();

    // The link is taken from the service here but used only after the invited user has signed up.
    // The first user can then grant access to the vault, which is what brings the card to the
    // second.
    const invitation = latestLinkTo(service, "bob@example.com");
    await signUp(bob.page, service, "bob@example.com");
    await button(bob.page, "Import later").click();
    await finishWelcome(bob.page);
    assert.ok((await fetch(invitation, { method: "POST" })).ok);
    const grant = wizard(page, "Grant vault access");
    await grant.press("Review permissions");
    await grant.press("Confirm");
    await grant.untilClosed();
    await card(bob.page, "web").waitFor();
  });

  await t.test("share a live terminal with a click", async () => {
    await card(page, "web").dblclick();
    await untilConnected(page);
    await untilTerminalHasFocus(page);
    await card(bob.page, "web").getByRole("button", { name: "Live" }).click();
    await bob.page.getByRole("menuitem", { name: /Join/ }).click();
    await untilJoined(bob.page);
    await runOnce(page, "echo together");
    await untilTerminalSays(bob.page, "=together=");
  });

  await t.test("log out", async () => {
    for (const { page, program } of [bob, ada]) {
      const settings = await openSettings(program, "/account");
      await button(settings, "Log out").click();
      await shows(settings, "Confirm logout");
      // The confirmation has a button with the same label as the page beneath it, so the last
      // match is the one to press.
      await button(settings, "Log out").last().click();
      // Checks the user's main page and not the settings window in which the logout was confirmed.
      await page.waitForFunction(() => storeForUi.store.getState().user.username === "");
    }
  });
  // Comparing with empty lists, rather than checking lengths, makes a failure print the messages
  // themselves.
  assert.deepEqual([troubleOfAda(), troubleOfBob()], [[], []]);
});
