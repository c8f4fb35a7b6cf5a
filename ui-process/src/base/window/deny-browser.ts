/**
 * Keeps a key press from the browser alone. For the page it is still free: `defaultPrevented` tells whether
 * somebody here has taken it since.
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
