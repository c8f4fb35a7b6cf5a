import { getEnvironment } from "#shared/environment/environment.ts";

type TerminalKey = "backspace" | "zoomIn" | "zoomOut" | "copy" | "paste" | "selectAll";

const clipboardKeys: Record<string, TerminalKey> = { KeyC: "copy", KeyV: "paste", KeyA: "selectAll" };

/** The keys that a terminal handles itself, whatever the user's shortcuts are. */
export function classifyTerminalKey(event: KeyboardEvent): TerminalKey | undefined {
  // While an input method is composing, keys edit its pending text.
  if (event.isComposing) return undefined;
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (key === "Backspace") return ctrlKey || metaKey || altKey ? undefined : "backspace";
  if (altKey) return undefined;
  const isMac = getEnvironment().platform === "mac";

  if (isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey) {
    // With Shift, the minus key has a meaning for the remote.
    if (key === "-" && !shiftKey) return "zoomOut";
    if (key === "+" || key === "=") return "zoomIn";
  }
  const isClipboardChord = isMac ? metaKey && !ctrlKey && !shiftKey : ctrlKey && shiftKey && !metaKey;
  return isClipboardChord ? clipboardKeys[code] : undefined;
}

export const isPlainCtrlV = ({ type, key, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): boolean =>
  type === "keydown" && ctrlKey && !shiftKey && !altKey && !metaKey && key.toLowerCase() === "v";

/** Whether a click is meant to follow a link, and not to select its text. */
export const isLinkActivation = ({ ctrlKey, metaKey }: Pick<MouseEvent, "ctrlKey" | "metaKey">): boolean =>
  getEnvironment().platform === "mac" ? metaKey : ctrlKey;

const modifierKeys = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta", "CapsLock"]);

/** Whether the key only changes what others mean. The modifier state of its own event may not tell yet. */
export const isModifierKey = ({ key }: Pick<KeyboardEvent, "key">): boolean => modifierKeys.has(key);

/** Whether the key types a letter or another sign, alone or with AltGr. */
export const typesSign = (event: KeyboardEvent): boolean =>
  event.key.length === 1 &&
  (event.getModifierState("AltGraph") || !(event.ctrlKey || event.altKey || event.metaKey));

/** Whether the emulator scrolls by this key, and sends nothing. */
export const isScrollingKey = ({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  (key === "PageUp" || key === "PageDown") && shiftKey && !altKey && !ctrlKey && !metaKey;

const controlCharacters: Record<string, string> = {
  "@": "\0",
  "[": "\x1b",
  "\\": "\x1c",
  "]": "\x1d",
  "^": "\x1e",
  "/": "\x1f",
};

/**
 * What a chord sends that other terminals know and the emulator does not: Ctrl+^ interrupts a command of a network
 * device and begins one of Mosh, Ctrl+/ goes to a line in an editor. Of the others it knows only the places that they
 * have on an American keyboard.
 */
export const controlCharacterOf = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): string | undefined =>
  ctrlKey && !altKey && !metaKey ? controlCharacters[key] : undefined;

/**
 * What Alt with a sign sends, such as Alt+. for the last argument or Alt+< for the oldest command. The emulator knows
 * the places of these signs only on an American keyboard. On a Mac, Option changes the sign itself; on Windows, Alt with
 * digits of the number pad types a character by its code.
 */
export function altSignOf({ key, code, ctrlKey, altKey, metaKey }: KeyboardEvent): string | undefined {
  if (!altKey || ctrlKey || metaKey || code.startsWith("Numpad")) return undefined;
  if (getEnvironment().platform === "mac") return undefined;
  return /^[!-@[-`{-~]$/.test(key) ? `\x1b${key}` : undefined;
}
