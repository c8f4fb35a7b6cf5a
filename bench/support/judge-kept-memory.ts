import type { Page } from "playwright-core";
import { judge } from "./judge.ts";
import { memoryOf, memoryWithoutCode } from "./page-memory.ts";

const LIMIT = 1.1;

/**
 * Judges what a window keeps of work that is done again and again. The browser compiles the window's code better the
 * more often it runs, which would hide what the work itself keeps. That ends by itself, since a page may not make new
 * code; so all of the memory has to stay equal later on.
 */
export async function judgeKeptMemory(
  page: Page,
  { what, rounds, work }: { what: string; rounds: number; work: () => Promise<void> },
): Promise<void> {
  const repeat = async (count: number) => {
    for (let round = 0; round < count; round++) await work();
  };
  await repeat(1);
  const afterFirst = await memoryWithoutCode(page);
  await repeat(rounds / 2 - 1);
  const afterHalf = await memoryOf(page);
  await repeat(rounds / 2);
  judge(
    `memory but for code after ${rounds} ${what}, against one`,
    [await memoryWithoutCode(page), afterFirst],
    LIMIT,
    "MB",
  );
  judge(
    `all memory after ${rounds} ${what}, against ${rounds / 2}`,
    [await memoryOf(page), afterHalf],
    LIMIT,
    "MB",
  );
}
