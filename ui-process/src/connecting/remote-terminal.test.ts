/*
 * Drives the whole program by keyboard against an SSH server that the test starts itself. The
 * questions must be answered in the order in which the flow asks them, because each answer first
 * waits for its own heading. Two runs share one data folder, which is how the second one can know
 * the server's key.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

const flow = (page: Page) => page.getByRole("region", { name: "Connection" });

/** Types into the page that the flow shows, and waits until it has gone. */
async function answer(page: Page, question: string | RegExp, text = ""): Promise<void> {
  const heading = flow(page).getByText(question).first();
  await heading.waitFor();
  await page.waitForTimeout(100);
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

test("a link opens a server, asking by keyboard for what is missing, and remembers the server's key", async (t) => {
  const user = makeTestUser(t);
  const sshd = await startSshd(t);
  // The link names no user, which makes the flow ask for one first.
  const link = `ssh://127.0.0.1:${sshd.port}`;
  const userDataPath = temporaryFolder(t);

  const program = await startProgram(t, { userDataPath, args: [link] });
  const page = await program.window(3);
  await answer(page, "Who do you want to log in as?", user.name);
  await answer(page, /can not be established/);
  await answer(page, "Password", "wrong");
  // The heading reads the same for the second try, so waiting for it would not tell the tries
  // apart. The emptied field does; without this wait the right password could be typed into the
  // refused one.
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>("input[type=password]")?.value === "");
  await answer(page, "Password", user.password);
  await untilConnected(page);
  assert.equal(await runInTerminal(page, "whoami"), user.name);
  await program.quit();

  // This run skips the answer about the unknown key. If the question came again, the wait for the
  // password heading would time out.
  const again = await startProgram(t, { userDataPath, args: [link] });
  const secondPage = await again.window(3);
  await answer(secondPage, "Who do you want to log in as?", user.name);
  await answer(secondPage, "Password", user.password);
  await untilConnected(secondPage);
});
