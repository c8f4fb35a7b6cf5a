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

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Prints the ratio, and makes the process fail if it exceeds the limit. */
export function judge(what: string, [value, against]: [number, number], limit: number, unit = "ms"): void {
  const ratio = value / against;
  const isKept = ratio <= limit;
  if (!isKept) process.exitCode = 1;
  const figures = `${value.toFixed(1)} ${unit} against ${against.toFixed(1)} ${unit}`;
  console.log(`${isKept ? "ok  " : "FAIL"} ${what}: ${ratio.toFixed(2)} (at most ${limit}; ${figures})`);
}
