import { appendFileSync } from "node:fs";

const ROUNDS = 9;

/**
 * Times two tasks alternately, often enough for the median ratio to be meaningful. Measured one after the other,
 * the shorter task would be more likely to hit a quiet moment of the machine.
 */
export async function compare(
  work: () => unknown,
  against: () => unknown,
  { roundCount = ROUNDS, prepare = async () => {} } = {},
): Promise<[value: number, against: number]> {
  const rounds: [value: number, against: number][] = [];
  for (let round = 0; round < roundCount; round++) {
    await prepare();
    rounds.push([await timeOf(work), await timeOf(against)]);
  }
  rounds.sort((a, b) => a[0] / a[1] - b[0] / b[1]);
  return rounds[Math.floor(roundCount / 2)]!;
}

export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** The most that a ratio may be, or for a speed the least. */
export type Limit = number | { atLeast: number };

/** A row of the table with which `npm run bench` ends. */
export interface Verdict {
  what: string;
  figures: string;
  ratio: string;
  limit: string;
  isKept: boolean;
}

/** Prints the ratio, and makes the process fail if it misses the limit. */
export function judge(what: string, [value, against]: [number, number], limit: Limit, unit = "ms"): void {
  const ratio = value / against;
  const verdict: Verdict = {
    what,
    figures: `${value.toFixed(1)} ${unit} against ${against.toFixed(1)} ${unit}`,
    ratio: ratio.toFixed(2),
    ...(typeof limit === "number"
      ? { limit: `at most ${limit}`, isKept: ratio <= limit }
      : { limit: `at least ${limit.atLeast}`, isKept: ratio >= limit.atLeast }),
  };
  if (!verdict.isKept) process.exitCode = 1;
  console.log(
    `${verdict.isKept ? "ok  " : "FAIL"} ${what}: ${verdict.ratio} (${verdict.limit}; ${verdict.figures})`,
  );
  const file = process.env.VELLMAR_BENCH_VERDICTS;
  if (file) appendFileSync(file, `${JSON.stringify(verdict)}\n`);
}
