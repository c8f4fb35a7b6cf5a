/*
 * Builds the menu from plain state and checks which commands, accelerators and enabled flags come
 * out, without opening a window. The helpers flatten the nested menu into a map by item id, so a
 * test asks for an item wherever the platform puts it. The environment has to be set before the
 * menu is built, because the builder reads it on every call.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MenuItem } from "#native/desktop-shell/menu.ts";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import type { ShortcutScheme } from "#shared/shortcuts/scheme.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { updateShortcutsScheme } from "#shared/state/shortcuts.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { buildApplicationMenu } from "./build-application-menu.ts";

/**
 * An action that no reducer handles leaves every part at its initial value.
 */
const initialState = rootReducer(undefined, { type: "START" });

/**
 * A hidden item is dropped together with its submenu. An item without `visible` counts as shown,
 * so only an explicit `false` removes it.
 */
const allItems = (items: MenuItem[]): MenuItem[] =>
  items.flatMap((item) => (item.visible === false ? [] : [item, ...allItems(item.submenu ?? [])]));
/**
 * Separators and items that have only a role share the key `undefined`, so they cannot be looked
 * up here.
 */
const itemsById = (state = initialState) =>
  new Map(allItems(buildApplicationMenu(state, 3)).map((item) => [item.id, item]));

test("each installation gets the commands that it can carry out", (t) => {
  const installations: [facts: Partial<CollectedEnvironment>, missing: string[]][] = [
    [{ platform: "mac", installSource: "Website" }, []],
    [{ platform: "mac", installSource: "App Store" }, ["check-for-update", "open-local-terminal"]],
    [{ platform: "win", installSource: "Website" }, []],
    [{ platform: "win", installSource: "Windows Store" }, ["check-for-update"]],
    [{ platform: "linux", installSource: "Debian Package" }, ["check-for-update"]],
    [
      { platform: "linux", installSource: "Flatpak", isOfficialFlatpak: true },
      ["check-for-update", "open-serial-terminal"],
    ],
  ];
  // The ids missing from the menu are compared in this order, so each list above has to keep it.
  const commands = ["about", "check-for-update", "open-local-terminal", "open-serial-terminal", "quit"];
  for (const [facts, missing] of installations) {
    useTestEnvironment(t, facts);
    const items = itemsById();
    assert.deepEqual(
      commands.filter((id) => !items.has(id)),
      missing,
      JSON.stringify(facts),
    );
  }
});

test("accelerators come from the user's scheme, and a second window needs an unlocked program", (t) => {
  useTestEnvironment(t);
  const entry = { callbackName: "", actionName: "" };
  const scheme: ShortcutScheme = {
    shortcuts: [
      { ...entry, type: "toggleSidepanel", shortcut: "Ctrl+." },
      { ...entry, type: "openTerminalSearch", shortcut: null },
    ],
    mod: "Alt",
    paneMod: "Ctrl+Alt",
    platforms: ["linux"],
    editable: true,
  };
  // The actions are reduced one after the other, so the resulting state has both the scheme and
  // the unlocked program.
  const items = itemsById(
    [updateShortcutsScheme(scheme), setAuthorized(true)].reduce(rootReducer, initialState),
  );
  // `mod` is "Alt", so the first two tabs get Alt+1 and Alt+2. The search has the shortcut `null`,
  // which has to arrive as `undefined`.
  const keys = ["vaults", "sftp", "snippets", "find"].map((id) => items.get(id)?.accelerator);
  assert.deepEqual(keys, ["Alt+1", "Alt+2", "Ctrl+.", undefined]);
  // Without an argument `itemsById` uses the initial state, in which the program is not yet
  // authorized.
  assert.deepEqual([itemsById().get("new-window")?.enabled, items.get("new-window")?.enabled], [false, true]);
});
