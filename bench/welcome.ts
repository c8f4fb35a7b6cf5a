// The first start against a start on a used profile, a key in the new-password field against one in the e-mail field,
// and what the create-account dialog leaves behind: node bench/welcome.ts
import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import { button, enterMailedCode, field, STRONG_PASSWORD, startNewcomer } from "#testing/sign-in.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../background-process/src/api/test-cloud.ts";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";
import { judgeKeptMemory } from "./support/judge-kept-memory.ts";

const STARTS = 5;
const DIALOGS = 30;
const usedProfile = temporaryFolder(bench);

async function timeStart(newcomer: boolean): Promise<number> {
  const startedAt = performance.now();
  const program = await startProgram(bench, newcomer ? { newcomer } : { userDataPath: usedProfile });
  const page = await program.window(3);
  if (newcomer) await button(page, "Get Started").waitFor({ state: "attached" });
  else await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await page.evaluate(() => new Promise(requestAnimationFrame));
  const duration = performance.now() - startedAt;
  const loaded = await page.evaluate(() =>
    performance
      .getEntriesByType("resource")
      .map(({ name }) => name)
      .join(),
  );
  assert.equal(
    /welcome-flow|authorization-form/.test(loaded),
    newcomer,
    "Only a newcomer loads the welcome flow.",
  );
  await program.quit();
  return duration;
}

/** The middle time from a key to the end of the frame that shows it. After each word the user thinks a moment. */
async function timeKeys(page: Page, label: string, text: string): Promise<number> {
  const times = await field(page, label).evaluateHandle((input) => {
    const found: number[] = [];
    input.addEventListener("keydown", ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => found.push(performance.now() - timeStamp))),
    );
    return found;
  });
  for (const letter of text) {
    await page.keyboard.press(letter);
    await page.waitForTimeout(" .".includes(letter) ? 400 : 90);
  }
  return median(await times.jsonValue());
}

async function openAndCloseDialog(page: Page): Promise<void> {
  const answer = requestInPage(page, "SHOW_DIALOG", { dialog: "CreateAccountDialog", target: 3 });
  await button(page, "go back").click();
  await answer;
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

await timeStart(false);
const starts: [number[], number[]] = [[], []];
for (let round = 0; round < STARTS; round++) {
  starts[0].push(await timeStart(true));
  starts[1].push(await timeStart(false));
}
judge("start to the intro", [median(starts[0]), median(starts[1])], 1.4);

const service = await startTestCloud(bench);
const { program, page } = await startNewcomer(bench, service);
const emailKey = await timeKeys(page, "Email", "a.rather.long.address@some.example.com");
await page.keyboard.press("Enter");
await enterMailedCode(page, service);
judge(
  "a key in the new password",
  [await timeKeys(page, "Encryption password", STRONG_PASSWORD), emailKey],
  1.5,
);
await program.quit();

const window = await (await startProgram(bench, { userDataPath: usedProfile })).window(3);
await window.waitForFunction(() => storeForUi.store.getState().authorized);
await judgeKeptMemory(window, {
  what: "dialogs",
  rounds: DIALOGS,
  work: () => openAndCloseDialog(window),
});

await cleanUp();
process.exit();
