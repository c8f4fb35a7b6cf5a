import type { Page } from "playwright-core";
import { nextFrames } from "#testing/tab-bar.ts";

/** Runs one round of a task, and resolves to what it has cost, in milliseconds. */
export type Measurement = (round: number) => Promise<number>;

/**
 * Measures the processor time that a page spends on an action and on drawing its result. The clock on the wall would
 * mostly count the wait for the next frame.
 */
export async function workOf(page: Page, action: (round: number) => Promise<unknown>): Promise<Measurement> {
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable", { timeDomain: "threadTicks" });
  const workSoFar = async () => {
    await nextFrames(page);
    const { metrics } = await inspector.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  };
  return async (round) => {
    const before = await workSoFar();
    await action(round);
    return (await workSoFar()) - before;
  };
}

/** Takes turns, so that both meet the same load of the machine, and returns the round with the median ratio. */
export async function compareInTurns(
  [measure, against]: Measurement[],
  roundCount: number,
): Promise<[number, number]> {
  const rounds: [number, number][] = [];
  for (let round = 0; round < roundCount; round++)
    rounds.push([await measure!(round), await against!(round)]);
  return rounds.sort((a, b) => a[0] / a[1] - b[0] / b[1])[Math.floor(roundCount / 2)]!;
}
