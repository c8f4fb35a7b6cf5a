/** Wraps the deprecated `onClosed`: the arguments are passed on, but the result is dropped. */
export function deprecateOnClose<Arguments extends unknown[]>(
  callback: (...args: Arguments) => unknown,
): (...args: Arguments) => void {
  return (...args) => {
    callback(...args);
  };
}
