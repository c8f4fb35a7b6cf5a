// Compares the Hosts screen of the real program with 10,000 hosts in 1,000 groups against the same screen with 100
// hosts in 10: node bench/lists.ts

import type { Page } from "playwright-core";
import { saveRecord } from "#testing/connection-flow.ts";
import { field, panel } from "#testing/forms.ts";
import { hostSearch } from "#testing/hosts-screen.ts";
import { card, grid, startWithManyHosts } from "#testing/lists.ts";
import { STRONG_PASSWORD } from "#testing/sign-in.ts";
import { nextFrames } from "#testing/tab-bar.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";
import { judgeCellRedraws, judgeFormsMemory } from "./lists/open-forms.ts";
import { timeDrop, timeSave } from "./lists/record-changes.ts";
import { compareInTurns, workOf } from "./lists/screen-work.ts";
import { bench, cleanUp } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";

const ROUNDS = 11;

/**
 * The large program comes first, so pages[0] is the one with 10,000 hosts wherever a single page
 * is used below.
 */
const started = await Promise.all([10_000, 100].map((count) => startWithManyHosts(bench, count)));
const pages = started.map(({ page }) => page);
const inBoth = <Result>(step: (page: Page) => Promise<Result>) => Promise.all(pages.map(step));
const openTab = (page: Page, path: string) =>
  page.evaluate((payload) => storeForUi.store.dispatch({ type: "OPEN_TAB", payload } as never), path);

/**
 * Prepares the measurement on both pages at once, but runs the rounds in turns, so that the two
 * programs don't slow each other down while measured.
 */
async function judgeWork(what: string, action: (page: Page, round: number) => Promise<unknown>) {
  const measurements = await inBoth((page) => workOf(page, (round) => action(page, round)));
  judge(what, await compareInTurns(measurements, ROUNDS), 2);
}

async function judgeSaving(what: string, name: string) {
  // The round makes each label new, as in "Host 0 alone 3". timeSave waits for a card with exactly
  // this label, so a repeated one would bring no change to wait for.
  const measurements = pages.map((page) => (round: number) => timeSave(page, `Host 0 ${name} ${round}`));
  judge(what, await compareInTurns(measurements, ROUNDS), 4);
}

const comingBack = await inBoth(async (page) => {
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  // A terminal tab's id doubles as the path that opens it, which lets each round return to the
  // terminal before the measured step.
  const terminalPath = await page.evaluate(() => storeForUi.store.getState().terminals.tabs[0]!.id);
  const measure = await workOf(page, () => openTab(page, "/hosts"));
  return async (round: number) => {
    await openTab(page, terminalPath);
    return measure(round);
  };
});
judge("coming back from a terminal", await compareInTurns(comingBack, ROUNDS), 2);

// Every one of these searches matches all hosts, which is the most work.
await inBoth((page) => hostSearch(page).fill("host"));
await judgeWork("a keystroke in the search", (page, round) =>
  page.keyboard.press(round % 2 ? "Backspace" : "-"),
);
// Sets the text back to "host", whether or not the last round left a dash behind it.
await inBoth((page) => hostSearch(page).fill("host"));

await judgeWork("a frame of scrolling", (page, round) =>
  grid(page).evaluate((scroller, top) => scroller.scrollTo({ top }), 500 + round * 70),
);
// Scrolls back to the top for the card of "Host 1", opens its form and puts the cursor in the
// label, where the measured keystrokes go.
await inBoth(async (page) => {
  await grid(page).evaluate((scroller) => scroller.scrollTo({ top: 0 }));
  await card(page, "Host 1").click();
  await page.keyboard.press("e");
  await field(page, "Label").click();
});
await judgeWork("a keystroke in the host panel", (page) => page.keyboard.press("x"));
// Waits until the panel is gone and some frames have passed, so that its closing isn't counted in
// what follows.
await inBoth(async (page) => {
  await panel(page).getByRole("button", { name: "close-form" }).click();
  await panel(page).waitFor({ state: "detached" });
  await nextFrames(page);
});

await judgeCellRedraws(pages[0]!);
await judgeFormsMemory(pages[0]!);

await judgeSaving("saving one host", "alone");

/**
 * The two sizes use even and odd group indexes, 0 and 1 in round 0, then 2 and 3. No group comes
 * twice, since timeDrop would take hosts that are already in the target group for moved.
 */
const drops = [1000, 50].map(
  (count, place) => (round: number) => timeDrop(pages[0]!, count, round * 2 + place),
);
// The limit equals the ratio of the counts, 1,000 to 50, so the time may grow in proportion to the
// hosts but not faster.
judge("dropping 1,000 hosts against 50", await compareInTurns(drops, 3), 20);

await inBoth(async (page) => {
  await saveRecord(page, "EMAIL_SIGN_UP", { email: "ann@example.com", password: STRONG_PASSWORD });
  await saveRecord(page, "SYNC_SEQUENTIALLY", "does-not-block-ui");
  // Waits until no host lacks an id, so that the first sync isn't still changing hosts while the
  // saves are measured.
  await page.waitForFunction(() => storeForUi.store.getState().entities.hosts.every(({ id }) => id !== null));
  await hostSearch(page).fill("host");
});
await judgeSaving("saving one host when signed in", "signed in");

await cleanUp();
process.exit();
