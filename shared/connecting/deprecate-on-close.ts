/** Whoever calls `onClosed` must not rely on an answer any more: it passes everything on and gives nothing back. */
export function deprecateOnClose<Arguments extends unknown[]>(
  callback: (...args: Arguments) => unknown,
): (...args: Arguments) => void {
  return (...args) => {
    callback(...args);
  };
}
