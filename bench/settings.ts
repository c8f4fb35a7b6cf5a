// How soon the settings window can be used, against a further primary window and against itself with many hosts, and
// what going through its pages leaves in memory: node bench/settings.ts
import type { Page } from "playwright-core";
import { startWithManyHosts } from "#testing/lists.ts";
import { type Program, startProgram } from "#testing/program.ts";
import { openSettings, openSettingsTab } from "#testing/settings.ts";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";
import { judgeKeptMemory } from "./support/judge-kept-memory.ts";

const OPENINGS = 11;
const ROUNDS = 50;
const MANY_HOSTS = 10_000;

/** From the request in the first window until the new one shows a field to type in. */
async function timeWindow(program: Program, open: (first: Page) => Promise<unknown>): Promise<number> {
  const first = await program.window(3);
  await first.bringToFront();
  const opened = first.context().waitForEvent("page");
  const startedAt = performance.now();
  await open(first);
  const page = await opened;
  await page.waitForURL(/^http/);
  await page.waitForFunction(() => document.querySelector("main input"));
  const duration = performance.now() - startedAt;
  await page.close();
  await first.waitForFunction(() => !storeForUi.store.getState().ui.isSettingsOpened);
  return duration;
}

const timeSettings = (program: Program) =>
  timeWindow(program, (first) => first.evaluate(() => storeForUi.store.dispatch({ type: "OPEN_SETTINGS" })));
const timePrimary = (program: Program) =>
  timeWindow(program, (first) => first.keyboard.press("Control+Shift+N"));

async function goThroughPages(settings: Page): Promise<void> {
  // The footer's links are not children of the list itself.
  const tabs = await settings.locator("nav > button").evaluateAll((all) => all.map((tab) => tab.ariaLabel!));
  for (const tab of [...tabs.slice(1), "Request a Feature", tabs[0]!]) {
    await openSettingsTab(settings, tab);
    await settings.waitForFunction(() => document.querySelector("main")?.textContent);
  }
}

try {
  const program = await startProgram(bench);
  await (await program.window(3)).waitForFunction(() => storeForUi.store.getState().authorized);
  const { program: crowded } = await startWithManyHosts(bench, MANY_HOSTS);
  const times = { primary: [] as number[], settings: [] as number[], crowded: [] as number[] };
  for (let opening = 0; opening < OPENINGS; opening++) {
    times.primary.push(await timePrimary(program));
    times.settings.push(await timeSettings(program));
    times.crowded.push(await timeSettings(crowded));
  }
  await crowded.quit();
  judge(
    "the settings window against a further primary window",
    [median(times.settings), median(times.primary)],
    1.2,
  );
  judge(`with ${MANY_HOSTS} hosts against none`, [median(times.crowded), median(times.settings)], 1.8);

  const settings = await openSettings(program);
  await judgeKeptMemory(settings, {
    what: "rounds through all pages",
    rounds: ROUNDS,
    work: () => goThroughPages(settings),
  });
} finally {
  await cleanUp();
}
