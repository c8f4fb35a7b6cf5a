/** Runs `work` at most once in `wait` milliseconds: the first call of a burst at once, the last one at its end. */
export function throttle<Arguments extends unknown[]>(work: (...args: Arguments) => void, wait: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let postponed: Arguments | undefined;
  const run = (...args: Arguments) => {
    if (timer !== undefined) {
      postponed = args;
      return;
    }
    postponed = undefined;
    timer = setTimeout(() => {
      timer = undefined;
      if (postponed) run(...postponed);
    }, wait);
    work(...args);
  };
  run.cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  return run;
}

/** Runs `work` once, when `wait` milliseconds have passed without a further call. */
export function debounce<Arguments extends unknown[]>(work: (...args: Arguments) => void, wait: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = (...args: Arguments) => {
    clearTimeout(timer);
    timer = setTimeout(() => work(...args), wait);
  };
  run.cancel = () => clearTimeout(timer);
  return run;
}
