/**
 * Hides a key press from the browser only. The page can still handle it: `defaultPrevented` tells whether a handler
 * here has done so since.
 */
export function denyBrowser(event: KeyboardEvent): void {
  if (event.defaultPrevented || Object.hasOwn(event, "defaultPrevented")) return;
  event.preventDefault();
  let isTaken = false;
  Object.defineProperties(event, {
    defaultPrevented: { get: () => isTaken },
    preventDefault: {
      value: () => {
        isTaken = true;
      },
    },
  });
}
