/*
 * Checks how a key combination becomes one normalised text, and how schemes of such shortcuts are
 * kept in the device settings. The tests share that settings object, which is refilled with
 * nothing before each of them. A test puts its stored values in place, runs the migration and then
 * constructs a manager, which reads the schemes as a restarted app would. Assertions go through
 * the current scheme of the manager, so they depend on which scheme is selected at that point.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { useTestEnvironment } from "#testing/environment.ts";
import { deviceSettings } from "../device-settings/device-settings.ts";
import { LocalStorage } from "../device-settings/local-storage.ts";
import { DEFAULT_SCHEME_NAMES, type SchemeCollection } from "./default-schemes.ts";
import {
  getFormattedKeys,
  getShortcutOfEvent,
  type KeyPress,
  mapShortcutToKeyBindingFormat,
  sanitizeShortcut,
} from "./keys.ts";
import { ShortcutSchemesManager } from "./shortcut-schemes-manager.ts";
import { ShortcutsStorage } from "./shortcuts-storage.ts";
import { shortcutsStorageKeys } from "./storage-keys.ts";

// Schemes that one test stores must not reach the next, and the empty `saved` callback keeps the
// settings in memory.
beforeEach(() => deviceSettings.fill({}, { saved: async () => {} }));

const press = (code: string, ...held: (keyof KeyPress)[]): KeyPress => ({
  code,
  metaKey: held.includes("metaKey"),
  ctrlKey: held.includes("ctrlKey"),
  altKey: held.includes("altKey"),
  shiftKey: held.includes("shiftKey"),
});

/**
 * Three results have to be told apart: a text, null for an action without a shortcut, and
 * undefined when the action is not in the scheme or no scheme is selected.
 */
const shortcutOf = (manager: ShortcutSchemesManager, type: string) =>
  manager.currentScheme?.value.shortcuts.find((entry) => entry.type === type)?.shortcut;

test("a shortcut is normalised to the same text however it is written or pressed", (t) => {
  useTestEnvironment(t);
  // The source and the key press must both give `text`, and the binding is then made from `text`.
  // Modifiers come out in a fixed order: "alt+meta+1" becomes "Super+Alt+1".
  const cases: [source: string, event: KeyPress, text: string, binding: string][] = [
    ["ctrl+shift+c", press("KeyC", "ctrlKey", "shiftKey"), "Ctrl+Shift+C", "Control+Shift+KeyC"],
    ["ctrl+.", press("Period", "ctrlKey"), "Ctrl+.", "Control+Period"],
    ["ctrl+-", press("Minus", "ctrlKey"), "Ctrl+-", "Control+Minus"],
    ["alt+→", press("ArrowRight", "altKey"), "Alt+→", "Alt+ArrowRight"],
    ["alt+meta+1", press("Digit1", "altKey", "metaKey"), "Super+Alt+1", "Meta+Alt+Digit1"],
    ["Ctrl+Num-5", press("Numpad5", "ctrlKey"), "Ctrl+Num-5", "Control+Numpad5"],
    ["ctrl+f5", press("F5", "ctrlKey"), "Ctrl+F5", "Control+F5"],
    ["ctrl+shift+\\", press("Backslash", "ctrlKey", "shiftKey"), "Ctrl+Shift+\\", "Control+Shift+Backslash"],
  ];
  for (const [source, event, text, binding] of cases) {
    assert.deepEqual(
      [sanitizeShortcut(source), getShortcutOfEvent(event), mapShortcutToKeyBindingFormat(text)],
      [text, text, binding],
    );
  }
  // Nothing at all, a modifier without a key, and two keys at once are not shortcuts, so they give
  // null instead of an error.
  assert.deepEqual(["", "ctrl+", "a+b", null].map(sanitizeShortcut), [null, null, null, null]);
  assert.deepEqual(getFormattedKeys("Ctrl+PageUp"), ["Ctrl", "PgUp"]);
});

test("changing a built-in scheme makes a copy of it, which is changed from then on", (t) => {
  useTestEnvironment(t);
  // A fresh device starts like any other.
  ShortcutsStorage.migrate();
  const manager = new ShortcutSchemesManager();
  assert.deepEqual(manager.defaultSchemesNames, ["PC hotkeys"]);
  // Ctrl+K belongs to the command palette in the built-in scheme. A shortcut serves one action at
  // a time, so the palette is left with null in the copy.
  manager.changeShortcutByType({ type: "openTerminalSearch", shortcut: "Ctrl+K" });
  assert.deepEqual(
    [manager.currentScheme?.name, shortcutOf(manager, "commandPalette")],
    ["PC hotkeys copy", null],
  );
  assert.equal(shortcutOf(manager, "openTerminalSearch"), "Ctrl+K");
  // The copy is the current scheme by now, so this changes it in place and makes no second copy.
  manager.changeTabsModifier("Alt");

  // Stored schemes survive a restart, and a shortcut that the user removed does not come back.
  for (let start = 0; start < 2; start++) {
    // The second round shows that repeating the migration on its own result changes nothing here.
    ShortcutsStorage.migrate();
    assert.equal(shortcutOf(new ShortcutSchemesManager(), "commandPalette"), null);
  }

  // Changing the built-in scheme again needs another copy, and since "PC hotkeys copy" is taken,
  // the new name gets a number, starting at 0.
  manager.selectScheme("PC hotkeys");
  manager.changePanesModifier("Shift");
  assert.equal(manager.currentScheme?.name, "PC hotkeys copy 0");
  // The first two renames must have no effect: one asks for a name in use, the other renames a
  // built-in scheme. Only the third succeeds, and the selection follows the new name.
  manager.renameScheme("PC hotkeys copy 0", "PC hotkeys copy");
  manager.renameScheme("PC hotkeys", "mine");
  manager.renameScheme("PC hotkeys copy 0", "mine");
  assert.deepEqual(Object.keys(manager.shortcutSchemes), ["PC hotkeys", "PC hotkeys copy", "mine"]);
  assert.equal(manager.currentScheme?.name, "mine");
  manager.deleteScheme("mine");
  assert.equal(manager.currentScheme?.name, "PC hotkeys");

  // Without a selected scheme there is nothing to change or copy, so the number of schemes stays
  // at two.
  manager.selectScheme(null);
  manager.changeTabsModifier("Alt");
  assert.equal(shortcutOf(manager, "newTab"), undefined);
  assert.equal(Object.keys(manager.shortcutSchemes).length, 2);
  manager.selectScheme("PC hotkeys copy");
  assert.equal(manager.currentScheme?.value.mod, "Alt");
});

test("stored schemes gain the actions of newer versions, and damaged ones are dropped", (t) => {
  useTestEnvironment(t);
  const entry = (type: string, shortcut: string | null) => ({
    type,
    shortcut,
    callbackName: type,
    actionName: type,
  });
  // The stored scheme has an unknown action, a shortcut in lower case and an action without one,
  // and it lacks both the command palette and `paneMod`.
  const schemes = {
    mine: {
      shortcuts: [entry("retired", "Ctrl+R"), entry("toggleSidepanel", "ctrl+k"), entry("jumpTo", null)],
      mod: "ctrl",
      parentScheme: "PC hotkeys",
      editable: true,
    },
  } as unknown as SchemeCollection;
  LocalStorage.setJsonItem(shortcutsStorageKeys.schemes, schemes);
  LocalStorage.setItem(shortcutsStorageKeys.currentScheme, "mine");
  ShortcutsStorage.migrate();
  const manager = new ShortcutSchemesManager();
  const types = ["retired", "toggleSidepanel", "jumpTo", "commandPalette"];
  // The unknown action is gone and the missing palette arrives with Ctrl+K. That takes the
  // shortcut from the side panel, which is left with null, while "jumpTo" receives its default.
  assert.deepEqual(
    types.map((type) => shortcutOf(manager, type)),
    [undefined, null, "Ctrl+J", "Ctrl+K"],
  );
  assert.deepEqual([manager.currentScheme?.value.paneMod], ["Ctrl+Alt"]);

  // This is not valid JSON. The manager must still start, with a built-in scheme, although the
  // stored selection names a scheme that can no longer be read.
  LocalStorage.setItem(shortcutsStorageKeys.schemes, "{");
  assert.equal(shortcutOf(new ShortcutSchemesManager(), "commandPalette"), "Ctrl+K");
});

test("a Mac reads the symbols of its older versions", (t) => {
  useTestEnvironment(t, { platform: "mac" } as never);
  const scheme = {
    shortcuts: [{ type: "toggleSidepanel", shortcut: "⌘+S", callbackName: "x", actionName: "x" }],
    mod: "⌃",
    editable: true,
  };
  LocalStorage.setJsonItem(shortcutsStorageKeys.schemes, { mine: scheme });
  ShortcutsStorage.migrate();
  const manager = new ShortcutSchemesManager();
  // No selection was stored, so the platform's built-in scheme is current and "mine" has to be
  // selected by hand.
  assert.deepEqual(Object.keys(manager.shortcutSchemes), ["mine", ...DEFAULT_SCHEME_NAMES]);
  assert.equal(manager.currentScheme?.name, "Mac hotkeys");
  manager.selectScheme("mine");
  // The symbols become names, and the side panel moves from Cmd+S to "Cmd+.".
  assert.deepEqual(
    [shortcutOf(manager, "toggleSidepanel"), manager.currentScheme?.value.mod],
    ["Cmd+.", "Ctrl"],
  );
});
