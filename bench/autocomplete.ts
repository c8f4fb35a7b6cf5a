// Compares the popup over many past commands and snippets with that over a few, and a terminal that has autocomplete
// and the side panel with the same terminal without them: node bench/autocomplete.ts

import { HistoryCommand } from "#shared/records/history-command.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { updateEntities } from "#shared/state/entities.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  setAutocompleteDisabledUntilTimestamp,
} from "#shared/state/terminal-settings.ts";
import {
  abandonLine,
  makeHome,
  openLocalShell,
  popupOf,
  untilAutocompleteIsReady,
  untilLineIs,
} from "#testing/autocomplete.ts";
import { startProgram } from "#testing/program.ts";
import { openSidePanel, sidePanel } from "#testing/snippets.ts";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";
import { memoryWithoutCode } from "./support/page-memory.ts";
import { timeKeys } from "./tabs/crowded-window.ts";

const ROUNDS = 3;
const KEY_COUNT = 21;
const FLOOD_LINES = 300_000;
/** A flood is over so soon that one late frame counts. */
const FLOOD_ROUNDS = 11;
const DIFFERENT_COMMANDS = 50;
/** Every snippet and every past command matches this, with and without the next letter. */
const LINE = "echo t";
const KEYS = ["a", "Backspace"];

const page = await (await startProgram(bench, { env: { HOME: makeHome(bench) } })).window(3);
const { keyboard } = page;
await page.setViewportSize({ width: 1400, height: 900 });
await openLocalShell(page, "/bin/bash");
await untilAutocompleteIsReady(page);
await untilLineIs(page, "");

const dispatch = (action: object) =>
  page.evaluate((text) => void storeForUi.store.dispatch(JSON.parse(text)), JSON.stringify(action));

/** Only in the state, so that the two sizes can take turns. */
async function setRecords(commandCount: number, snippetCount: number): Promise<void> {
  const ids = (length: number) => Array.from({ length }, (_, index) => 100_000 + index);
  const historyCommands = ids(commandCount).map(
    (local_id) =>
      new HistoryCommand({
        local_id,
        script: `echo task ${local_id} --verbose`,
        rating: local_id % 100 ? 1 : 2,
      }),
  );
  const snippets = ids(snippetCount).map(
    (local_id) =>
      new Snippet({ local_id, label: `echo task ${local_id}`, script: `cd /srv\necho task ${local_id}` }),
  );
  await dispatch(updateEntities({ historyCommands, snippets } as never));
  await page.waitForFunction(
    (count) => storeForUi.store.getState().entities.snippets.length === count,
    snippetCount,
  );
}

async function setExtras(areOn: boolean): Promise<void> {
  const { ENABLED, DISABLED } = AUTOCOMPLETE_ACTIVATION_STATE;
  await dispatch(setAutocompleteDisabledUntilTimestamp(areOn ? ENABLED : DISABLED));
  if (areOn) await openSidePanel(page, "History");
  else if (await sidePanel(page).isVisible()) await keyboard.press("Control+.");
  // The panel slides, and the shell redraws its line at the new width.
  await page.waitForTimeout(1000);
  await page.evaluate(() => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.focus());
}

async function whileTyping(measure: () => Promise<number>): Promise<number> {
  await keyboard.type(LINE);
  await untilLineIs(page, LINE);
  const time = await measure();
  await abandonLine(page);
  return time;
}

/** The median time from a key press to the end of the frame that shows the list for it. */
async function timeList(): Promise<number> {
  await popupOf(page).waitFor();
  const times: number[] = [];
  for (let count = 0; count < KEY_COUNT; count++) {
    const watch = await popupOf(page).evaluateHandle((list) => {
      const { promise: time, resolve } = Promise.withResolvers<number>();
      let pressedAt = 0;
      addEventListener(
        "keydown",
        ({ timeStamp }) => {
          pressedAt = timeStamp;
        },
        { capture: true, once: true },
      );
      const observer = new MutationObserver(() => {
        observer.disconnect();
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - pressedAt)));
      });
      observer.observe(list, { subtree: true, childList: true, characterData: true });
      return { time };
    });
    await page.waitForTimeout(50 + Math.random() * 17);
    await keyboard.press(KEYS[count % KEYS.length]!);
    times.push(await watch.evaluate(({ time }) => time));
    await watch.dispose();
  }
  return median(times);
}

/** Runs a command, or the line that has been typed, and gives the time until its end has been drawn. */
async function run(command = ""): Promise<number> {
  await keyboard.type(command);
  const watch = await page.evaluateHandle(() => {
    const { terminalApi } = [...singletonsForUi.mediatorPool.values()][0]!;
    const { promise: time, resolve } = Promise.withResolvers<number>();
    const startedAt = performance.now();
    const stop = terminalApi.onCommandExited.subscribe(() => {
      stop();
      requestAnimationFrame(() => resolve(performance.now() - startedAt));
    });
    return { time };
  });
  await keyboard.press("Enter");
  const time = await watch.evaluate(({ time }) => time);
  await watch.dispose();
  await untilLineIs(page, "");
  return time;
}

/** Measures with and without something, in turns, and gives the two medians. */
async function inTurns(
  prepare: (isWith: boolean) => Promise<void>,
  measure: () => Promise<number>,
  rounds = ROUNDS,
) {
  const figures: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    for (const side of [0, 1] as const) {
      await prepare(side === 0);
      figures[side].push(await measure());
    }
  }
  return figures.map(median) as [number, number];
}

async function memoryAfter(commandCount: number): Promise<number> {
  for (let count = 0; count < commandCount; count++) {
    // Not one key after the other, which would take minutes.
    await Promise.all([...`ls -d . # ${count % DIFFERENT_COMMANDS}`].map((key) => keyboard.press(key)));
    await page.waitForTimeout(20);
    await run();
  }
  // The scrollback is meant to grow.
  await page.evaluate(() => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.clear());
  // The browser goes on improving the window's code long after the first hundred.
  return memoryWithoutCode(page);
}

const few = await memoryAfter(100);
judge("memory but for code after 1,000 commands, against 100", [await memoryAfter(900), few], 1.05, "MB");

const lists = await inTurns(
  (isMany) => (isMany ? setRecords(10_000, 2000) : setRecords(100, 20)),
  () => whileTyping(timeList),
);
judge("key to drawn list with 10,000 commands and 2,000 snippets, against 100 and 20", lists, 2);

const echoes = await inTurns(setExtras, () => whileTyping(() => timeKeys(page, KEYS, "echo")));
judge("echo of a key with autocomplete and the panel, against without", echoes, 1.2);

// The first flood is the slowest, and would always count for the same side.
await run(`seq ${FLOOD_LINES}`);
const floods = await inTurns(
  setExtras,
  async () => FLOOD_LINES / (await run(`seq ${FLOOD_LINES}`)),
  FLOOD_ROUNDS,
);
judge(
  "flood of output with autocomplete and the panel, against without",
  floods,
  { atLeast: 0.9 },
  "lines/ms",
);

await cleanUp();
process.exit();
