/*
 * Turns a shortcut scheme into key listeners on the window and connects them with callbacks that
 * screens register by name. A scheme is expanded to its allowed entries, nine tab shortcuts and
 * four pane arrows. The callback is looked up when the keys are pressed, so a screen may register
 * before or after the scheme is bound. The same list of bindings tells which entry belongs to a
 * key event or a callback name.
 */
import type { Dispose } from "#shared/dispose.ts";
import { isAllowedAction } from "#shared/shortcuts/available-actions.ts";
import { getShortcutOfEvent, type KeyPress, mapShortcutToKeyBindingFormat } from "#shared/shortcuts/keys.ts";
import type { ShortcutEntry, ShortcutScheme } from "#shared/shortcuts/scheme.ts";
import { shortcutEvents } from "../../kit/menus/shortcut-events.ts";
import { bindKeys } from "./bind-keys.ts";

type Callback = (...args: never[]) => void;

/** A shortcut entry with the arguments for its callback. */
type BoundShortcut = ShortcutEntry & { args: (string | number)[] };

interface Binding {
  entry: BoundShortcut;
  unbind: Dispose;
}

const tabNumbers = [1, 2, 3, 4, 5, 6, 7, 8, 9];
const directions = { "↑": "Upward", "→": "Forward", "↓": "Downward", "←": "Back" };

/**
 * With "Ctrl" as `mod`, the third entry is "Ctrl+3" and its callback receives 3.
 */
const switchTabShortcuts = (mod: string): BoundShortcut[] =>
  tabNumbers.map((number) => ({
    shortcut: `${mod}+${number}`,
    callbackName: "switchToTab",
    actionName: `Switch to Tab ${number}`,
    type: "switchToTab",
    args: [number],
  }));

/**
 * The arrow is both the key and the argument: the callback receives "→", while "Forward" appears
 * only in the action's name.
 */
const paneNavigationShortcuts = (paneMod: string): BoundShortcut[] =>
  Object.entries(directions).map(([arrow, word]) => ({
    shortcut: `${paneMod}+${arrow}`,
    callbackName: "moveWorkspaceFocus",
    actionName: `Navigate ${word} in Workspace`,
    type: "moveWorkspaceFocus",
    args: [arrow],
  }));

/** Runs the callbacks that the window's screens have registered when the current scheme's keys are pressed. */
class ShortcutsBinder {
  /** The available callbacks, by name. Screens add and remove them. */
  readonly callbackMap = new Map<string, Callback>();
  #bindings: Binding[] = [];

  /** Replaces the previous scheme; without one, the window has no shortcuts. */
  bind(scheme: ShortcutScheme | null | undefined): void {
    // The old listeners go first, or a combination found in both schemes would run its callback
    // twice.
    for (const { unbind } of this.#bindings) unbind();
    this.#bindings = scheme ? boundShortcuts(scheme).map((entry) => this.#bindEntry(entry)) : [];
  }

  getBoundShortcutFromEvent(event: KeyPress): BoundShortcut | undefined {
    const pressed = getShortcutOfEvent(event);
    return this.#bindings.find(({ entry }) => entry.shortcut === pressed)?.entry;
  }

  getShortcutByCallbackName(name: string): string | undefined {
    // Several entries can share a callback name, as the tab shortcuts do; the first one counts.
    return this.#bindings.find(({ entry }) => entry.callbackName === name)?.entry.shortcut ?? undefined;
  }

  #bindEntry(entry: BoundShortcut): Binding {
    // An entry without keys stays in the list with an `unbind` that does nothing, so `bind` can
    // treat all bindings alike.
    if (!entry.shortcut) return { entry, unbind() {} };
    // While no callback is registered, the event is left untouched for the page and the browser.
    // Otherwise the browser's own reaction is stopped before the callback runs.
    const unbind = bindKeys(window, mapShortcutToKeyBindingFormat(entry.shortcut), (event) => {
      const callback = this.callbackMap.get(entry.callbackName);
      if (!callback) return;
      event.preventDefault();
      shortcutEvents.emit(event);
      callback(...(entry.args as never[]));
    });
    return { entry, unbind };
  }
}

const boundShortcuts = ({ shortcuts, mod, paneMod }: ShortcutScheme): BoundShortcut[] => [
  ...shortcuts.filter(({ type }) => isAllowedAction(type)).map((entry) => ({ ...entry, args: [] })),
  ...switchTabShortcuts(mod),
  ...paneNavigationShortcuts(paneMod),
];

/** The binder of this window. */
export const shortcutsBinder = new ShortcutsBinder();
