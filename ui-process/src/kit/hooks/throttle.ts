/** Runs `work` at most once in `wait` milliseconds, and always once more after the last call. */
export function throttle<Arguments extends unknown[]>(work: (...args: Arguments) => void, wait: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latest: Arguments;
  const run = (...args: Arguments) => {
    latest = args;
    timer ??= setTimeout(() => {
      timer = undefined;
      work(...latest);
    }, wait);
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
