import type { Dispose } from "#shared/dispose.ts";

/**
 * Calls back for a combination such as "Control+Shift+KeyF": with exactly these modifiers, and a key named by
 * its place on the keyboard or by what it types.
 */
export function bindKeys(
  target: EventTarget,
  combination: string,
  handle: (event: KeyboardEvent) => void,
): Dispose {
  const modifiers = combination.split("+");
  const key = modifiers.pop()!;
  const isHeld = (modifier: string) => modifiers.includes(modifier);
  const listen = (event: Event) => {
    const pressed = event as KeyboardEvent;
    const isMatch =
      (pressed.code === key || pressed.key?.toLowerCase() === key.toLowerCase()) &&
      pressed.metaKey === isHeld("Meta") &&
      pressed.ctrlKey === isHeld("Control") &&
      pressed.altKey === isHeld("Alt") &&
      pressed.shiftKey === isHeld("Shift");
    if (isMatch) handle(pressed);
  };
  target.addEventListener("keydown", listen);
  return () => target.removeEventListener("keydown", listen);
}
