// Compares a crowded window with an empty one: many panes, many tabs, many hosts, many splits.

import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { openSavedWorkspace } from "#testing/saved-host.ts";
import { paneOf, renameTab, splitWith, tabOf, untilFocused, untilTabsAre } from "#testing/tab-bar.ts";
import { median } from "../support/bench-host.ts";
import { judge } from "../support/judge.ts";
import { memoryOf } from "../support/page-memory.ts";
import { closeTabs } from "./close-tabs.ts";

const KEY_COUNT = 41;

/** How to tell that the page shows what a key has asked for. */
type Effect = "echo" | "terminal of the path" | "next frame";

/** The median time from a key press to the end of the frame that shows its effect. */
export async function timeKeys(page: Page, keys: string[], effect: Effect): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < KEY_COUNT; count++) {
    const watch = await page.evaluateHandle((effect) => {
      const { promise: time, resolve } = Promise.withResolvers<number>();
      const focused = () =>
        [...singletonsForUi.mediatorPool.values()].find(
          ({ terminalApi }) => terminalApi.textareaElement === document.activeElement,
        );
      const before = focused();
      const pressed = (event: KeyboardEvent) => {
        if (event.key === "Alt") return;
        removeEventListener("keydown", pressed, { capture: true });
        // A task that is posted during a frame runs once that has been painted.
        const finish = () => {
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => resolve(performance.now() - event.timeStamp);
          port2.postMessage(null);
        };
        if (effect === "echo") {
          const { terminal } = before!.terminalApi;
          const column = terminal.buffer.active.cursorX;
          const drawing = terminal.onRender(() => {
            if (terminal.buffer.active.cursorX === column) return;
            drawing.dispose();
            finish();
          });
          return;
        }
        const look = () => {
          const isThere = effect === "next frame" || ![before, undefined].includes(focused());
          if (isThere) finish();
          else requestAnimationFrame(look);
        };
        requestAnimationFrame(look);
      };
      addEventListener("keydown", pressed, { capture: true });
      return { time };
    }, effect);
    // Keys come at any moment between two frames.
    await page.waitForTimeout(50 + Math.random() * 17);
    await page.keyboard.press(keys[count % keys.length]!);
    times.push(await watch.evaluate(({ time }) => time));
    await watch.dispose();
  }
  return median(times);
}

/** Waits until every terminal shows its prompt, and the last flow has gone. */
async function untilSettled(page: Page, terminalCount: number): Promise<void> {
  await page.waitForFunction(
    (terminalCount) => {
      const terminals = Object.values(storeForUi.store.getState().terminals.all);
      const isReady = terminals.every(
        ({ id, connectionFlow }) =>
          !connectionFlow &&
          /[#$]/.test(singletonsForUi.mediatorPool.find(id)?.terminalApi.serialize() ?? ""),
      );
      return (
        terminals.length === terminalCount &&
        isReady &&
        document.activeElement?.matches(".xterm-helper-textarea")
      );
    },
    terminalCount,
    { polling: 100, timeout: 120_000 },
  );
}

/** New sessions go on for a while with their history entries, their system and their shell's set-up. */
const untilStateRests = (page: Page) =>
  page.evaluate(async () => {
    for (let before: unknown; before !== storeForUi.store.getState(); ) {
      before = storeForUi.store.getState();
      await new Promise((resolve) => setTimeout(resolve, 2000));
    }
  });

export async function judgeEchoInPanes(page: Page, host: HostFields): Promise<void> {
  const keys = ["x", "Backspace"];
  await openHosts(page, host);
  await untilSettled(page, 1);
  await openSavedWorkspace(
    page,
    "Bench",
    Object.fromEntries(Array.from({ length: 16 }, (_, index) => [`p${index}`, host])),
  );
  await untilSettled(page, 17);
  await untilStateRests(page);
  // In turns, so that both meet the same load of the machine.
  const rounds: [inPanes: number, alone: number][] = [];
  for (let round = 0; round < 3; round++) {
    await page.keyboard.press("Control+3");
    await untilFocused(page, host.label);
    const alone = await timeKeys(page, keys, "echo");
    await page.keyboard.press("Control+4");
    await untilFocused(page, "p0");
    rounds.push([await timeKeys(page, keys, "echo"), alone]);
  }
  rounds.sort((a, b) => a[0] / a[1] - b[0] / b[1]);
  judge("a key in one of 16 panes, against a lone tab", rounds[1]!, 1.5);
  await closeTabs(page);
}

export async function judgeSwitching(page: Page, host: HostFields): Promise<void> {
  const times: number[] = [];
  for (const [added, total] of [
    [2, 2],
    [48, 50],
  ] as const) {
    await openHosts(page, ...Array.from({ length: added }, () => host));
    await untilSettled(page, total);
    await untilStateRests(page);
    // The spinners of tabs that have connected play for some seconds.
    await page.waitForFunction(() =>
      document
        .querySelector("[aria-label=Tabs]")!
        .getAnimations({ subtree: true })
        .every(({ playState }) => playState !== "running"),
    );
    times.unshift(await timeKeys(page, ["Alt+ArrowLeft", "Alt+ArrowRight"], "terminal of the path"));
  }
  judge("switching among 50 tabs, against 2", times as [number, number], 1.7);
  await closeTabs(page);
}

export async function judgeSplitting(page: Page, host: HostFields): Promise<void> {
  await openHosts(page, host);
  await untilSettled(page, 1);
  await renameTab(tabOf(page, host.label), "stays");
  const memory: number[] = [];
  for (let round = 1; round <= 50; round++) {
    await openHosts(page, host);
    await untilSettled(page, 2);
    await tabOf(page, "stays").click();
    await splitWith(page, host.label, "right");
    await paneOf(page, host.label).hover();
    await paneOf(page, host.label).getByRole("button", { name: "Close pane" }).click();
    await untilTabsAre(page, ["stays"]);
    if (round === 10 || round === 50) memory.unshift(await memoryOf(page));
  }
  judge("memory after 50 splits, against 10", memory as [number, number], 1.1, "MB");
  await closeTabs(page);
}

/** Leaves hosts in the window's state that the store does not have, so it comes last. */
export async function judgePalette(page: Page, host: HostFields): Promise<void> {
  const times: number[] = [];
  for (const count of [100, 10_000]) {
    await page.evaluate(
      ({ host, count }) => {
        const hosts = Array.from({ length: count }, (_, index) => ({
          ...host,
          local_id: index + 1,
          label: `Host ${index}`,
          address: `host-${index}.example`,
        }));
        storeForUi.store.dispatch({
          type: "UPDATE_ENTITIES",
          payload: { hosts },
          meta: { scope: "local" },
        } as never);
      },
      { host, count },
    );
    await page.keyboard.press("Control+K");
    await page
      .locator(`[role=option][aria-setsize="${count + 4}"]`)
      .first()
      .waitFor();
    // The first four keys match every host, which is the most work.
    const typed = [..."host 1"];
    times.unshift(
      await timeKeys(
        page,
        [...typed.map((key) => (key === " " ? "Space" : key)), ...typed.map(() => "Backspace")],
        "next frame",
      ),
    );
    await page.keyboard.press("Escape");
  }
  judge("a key in the palette with 10,000 hosts, against 100", times as [number, number], 2);
}
