/** The longest that a busy page may put the work off. */
const PATIENCE_MS = 50;

/** Does the work of the latest call once the page has nothing to draw and no key to take. */
export function debounceUntilIdle<Arguments extends unknown[]>(work: (...args: Arguments) => void) {
  let waiting = 0;
  const run = (...args: Arguments) => {
    cancelIdleCallback(waiting);
    waiting = requestIdleCallback(() => work(...args), { timeout: PATIENCE_MS });
  };
  run.cancel = () => cancelIdleCallback(waiting);
  return run;
}
