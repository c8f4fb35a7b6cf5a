/** The first call of a burst runs at once, the last one at its end. */
export function atMostEvery<Argument>(intervalMs: number, work: (argument: Argument) => void) {
  let isResting = false;
  let latest: { argument: Argument } | undefined;
  return function call(argument: Argument): void {
    latest = { argument };
    if (isResting) return;
    latest = undefined;
    isResting = true;
    work(argument);
    setTimeout(() => {
      isResting = false;
      if (latest) call(latest.argument);
    }, intervalMs);
  };
}
