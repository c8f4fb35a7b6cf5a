import { getEnvironment } from "../environment/environment.ts";
import type { ShortcutEntry } from "./scheme.ts";

export type KeyPress = Pick<KeyboardEvent, "code" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">;

type Platform = "mac" | "win" | "linux";
type Modifier = "metaKey" | "ctrlKey" | "altKey" | "shiftKey";

const everywhere = (name: string): Record<Platform, string> => ({ mac: name, win: name, linux: name });

/** The names of the modifiers, in the order in which a shortcut has them. */
export const specialKeys: Record<Modifier, Record<Platform, string>> = {
  metaKey: { mac: "Cmd", win: "Win", linux: "Super" },
  ctrlKey: everywhere("Ctrl"),
  altKey: everywhere("Alt"),
  shiftKey: everywhere("Shift"),
};

const modifiers = Object.keys(specialKeys) as Modifier[];

/** Alternative names of modifiers in text that we did not write. */
const modifierAliases: Record<string, Modifier> = {
  meta: "metaKey",
  cmd: "metaKey",
  win: "metaKey",
  super: "metaKey",
  ctrl: "ctrlKey",
  control: "ctrlKey",
  alt: "altKey",
  option: "altKey",
  shift: "shiftKey",
};

/** Keys by physical position, which is independent of layout and modifiers. */
const keyNames: Record<string, string> = {
  Comma: ",",
  Period: ".",
  Semicolon: ";",
  Equal: "=",
  Minus: "-",
  Slash: "/",
  Backquote: "`",
  BracketLeft: "[",
  Backslash: "\\",
  BracketRight: "]",
  Quote: "'",
  ArrowUp: "↑",
  ArrowRight: "→",
  ArrowDown: "↓",
  ArrowLeft: "←",
};

const symbols = new Set(Object.values(keyNames));

/** Names of the modifiers that are held. */
export const getSpecialKeysSeq = (event: Omit<KeyPress, "code">): string[] =>
  modifiers.filter((modifier) => event[modifier]).map(nameOf);

const nameOf = (modifier: Modifier): string => specialKeys[modifier][getEnvironment().platform];

/** Name of the key that is pressed. */
export function getKeyString({ code }: Pick<KeyPress, "code">): string {
  return keyNames[code] ?? code.replace(/^Numpad(?=\d$)/, "Num-").replace(/^(Key|Digit)(?=.$)/, "");
}

export const getShortcutOfEvent = (event: KeyPress): string =>
  [...getSpecialKeysSeq(event), getKeyString(event)].join("+");

/** Normalises a shortcut to the text that pressing it produces; null if it is not a valid shortcut. */
export function sanitizeShortcut(shortcut: string | null | undefined): string | null {
  const parts = shortcut?.split("+").map((part) => part.trim()) ?? [];
  const held = new Set<Modifier>();
  let key: string | undefined;
  for (const part of parts) {
    const modifier = modifierAliases[part.toLowerCase()];
    if (key !== undefined || !part) return null;
    if (modifier) held.add(modifier);
    else key = canonicalKeyName(part);
  }
  const names = modifiers.filter((modifier) => held.has(modifier)).map(nameOf);
  return [...names, ...(key === undefined ? [] : [key])].join("+") || null;
}

function canonicalKeyName(name: string): string {
  if (symbols.has(name)) return name;
  return name.charAt(0).toUpperCase() + name.slice(1);
}

const shownNames: Record<string, string> = {
  Cmd: "⌘",
  Escape: "Esc",
  Delete: "Del",
  PageUp: "PgUp",
  PageDown: "PgDn",
};
const macNames: Record<string, string> = { Ctrl: "⌃", Alt: "⌥", Shift: "⇧" };

/** What to show for each key of a shortcut. */
export function getFormattedKeys(shortcut: string | null | undefined): string[] {
  const names = getEnvironment().platform === "mac" ? { ...shownNames, ...macNames } : shownNames;
  return shortcut?.split("+").map((key) => names[key] ?? key) ?? [];
}

/** As above, for an entry of a scheme, which may be missing or have no shortcut. */
export const getFormattedShortcutKeys = (entry: Pick<ShortcutEntry, "shortcut"> | undefined): string[] =>
  getFormattedKeys(entry?.shortcut);

/** The shortcut's form for `bindKeys`. */
export function mapShortcutToKeyBindingFormat(shortcut: string): string {
  let text = shortcut
    .replace("Cmd", "Meta")
    .replace("Super", "Meta")
    .replace("Win", "Meta")
    .replace("Ctrl", "Control")
    .replace(/(?<![A-Za-z])[A-Z]$/, "Key$&")
    .replace(/Num-(?=\d$)/, "Numpad")
    .replace(/(?<!\w)\d$/, "Digit$&");
  for (const [code, symbol] of Object.entries(keyNames)) text = text.replace(symbol, code);
  return text;
}
