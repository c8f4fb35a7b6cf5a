/*
 * Tells which shortcut scheme is in force and writes the user's edits to the device's storage. No
 * schemes are cached: each read takes the stored ones, lays the platform's presets over them and
 * normalises the result. Edits of keys and modifiers go through modifyCurrentScheme, which stores
 * the whole collection and then selects the changed scheme. Selecting a scheme also turns
 * shortcuts on, which is why renaming and deleting do so only for the current one.
 */
import { getEnvironment } from "../environment/environment.ts";
import { isAllowedAction } from "./available-actions.ts";
import { defaultPresets, type Platform, type SchemeCollection } from "./default-schemes.ts";
import { sanitizeSchemes } from "./sanitize-schemes.ts";
import type { ShortcutScheme } from "./scheme.ts";
import { ShortcutsStorage } from "./shortcuts-storage.ts";

/** Chooses and edits the device's shortcut schemes. A built-in one never changes: editing it makes a copy. */
export class ShortcutSchemesManager {
  readonly defaultPresets: SchemeCollection;
  readonly #storage: ShortcutsStorage;

  constructor(platform: Platform = getEnvironment().platform, storage = new ShortcutsStorage()) {
    this.defaultPresets = defaultPresets(platform);
    this.#storage = storage;
    // Writes the merged and normalised schemes back at once. The getter reads both fields, so they
    // must be set before this.
    storage.setShortcutSchemes(this.shortcutSchemes);
  }

  get defaultSchemesNames(): string[] {
    return Object.keys(this.defaultPresets);
  }

  get shortcutSchemes(): SchemeCollection {
    // Builds new objects at every access, so compare schemes from two reads by name, not by
    // identity.
    return sanitizeSchemes(this.#storage.getShortcutSchemes(), this.defaultPresets);
  }

  /** Undefined while shortcuts are turned off. */
  get currentScheme(): { name: string; value: ShortcutScheme } | undefined {
    const schemes = this.shortcutSchemes;
    const defaultName = this.defaultSchemesNames[0]!;
    const current = this.#storage.getCurrentScheme();
    if (current.type === "disabled") return undefined;
    const name = current.type === "enabled" ? current.value : defaultName;
    // A stored name that no longer has a scheme gets the value of the platform's first preset.
    return { name, value: schemes[name] ?? schemes[defaultName]! };
  }

  /** Without a name, shortcuts are turned off. */
  selectScheme(name: string | null | undefined): void {
    if (!name) this.#storage.disableCurrentScheme();
    else if (Object.hasOwn(this.shortcutSchemes, name)) this.#storage.setCurrentScheme(name);
  }

  /** A name that another scheme already has would overwrite that scheme. */
  renameScheme(oldName: string, newName: string): void {
    const { [oldName]: scheme, ...others } = this.shortcutSchemes;
    // The old name is already out of the others here, so it does not count as taken. Built-in
    // schemes are not editable and keep their names.
    if (!scheme?.editable || !newName || Object.hasOwn(others, newName)) return;
    const isCurrent = this.#isCurrent(oldName);
    this.#storage.setShortcutSchemes({ ...others, [newName]: scheme });
    if (isCurrent) this.#storage.setCurrentScheme(newName);
  }

  deleteScheme(name: string): void {
    const { [name]: scheme, ...others } = this.shortcutSchemes;
    if (!scheme?.editable) return;
    const isCurrent = this.#isCurrent(name);
    this.#storage.setShortcutSchemes(others);
    if (isCurrent) this.#storage.setCurrentScheme(this.defaultSchemesNames[0]!);
  }

  /** Removes the shortcut from any other action that has it. Null leaves this action without a shortcut. */
  changeShortcutByType({ shortcut, type }: { shortcut: string | null; type: string }): void {
    if (!isAllowedAction(type)) return;
    this.modifyCurrentScheme((scheme) => {
      // Compares the exact text, and the entries are normalised: "Ctrl+J" finds its holder,
      // "ctrl+j" does not. Giving "Ctrl+J" to the palette in a copy of the PC scheme leaves "Jump
      // To" with null.
      const robbed = scheme.shortcuts.find((entry) => shortcut !== null && entry.shortcut === shortcut);
      const shortcuts = scheme.shortcuts.map((entry) => {
        // Checked before the robbed entry, so an action that is given the shortcut it already has
        // keeps it.
        if (entry.type === type) return { ...entry, shortcut };
        return entry === robbed ? { ...entry, shortcut: null } : entry;
      });
      return { ...scheme, shortcuts };
    });
  }

  changeTabsModifier(mod: string): void {
    // Stored as given and normalised at the next read, where an empty text is replaced by the
    // parent's modifiers.
    this.modifyCurrentScheme((scheme) => ({ ...scheme, mod }));
  }

  changePanesModifier(paneMod: string): void {
    this.modifyCurrentScheme((scheme) => ({ ...scheme, paneMod }));
  }

  modifyCurrentScheme(change: (scheme: ShortcutScheme) => ShortcutScheme): void {
    const current = this.currentScheme;
    // While shortcuts are off there is no scheme to change, and the edit is dropped.
    if (!current) return;
    const name = this.getSchemeName(current.name);
    const copy = current.value.editable ? current.value : makeEditableSchemeCopy(current);
    // Stored before it is selected, so that the selected name has a scheme behind it.
    this.#storage.setShortcutSchemes({ ...this.shortcutSchemes, [name]: change(copy) });
    this.#storage.setCurrentScheme(name);
  }

  /** The scheme that receives a change: this one, or a new copy of it. */
  getSchemeName(name: string): string {
    const schemes = this.shortcutSchemes;
    if (schemes[name]?.editable) return name;
    const copyName = `${name} copy`;
    let candidate = copyName;
    // The number starts at 0 with the second copy: "PC hotkeys copy", "PC hotkeys copy 0", "PC
    // hotkeys copy 1".
    for (let count = 0; Object.hasOwn(schemes, candidate); count++) candidate = `${copyName} ${count}`;
    return candidate;
  }

  #isCurrent(name: string): boolean {
    const current = this.#storage.getCurrentScheme();
    // False while shortcuts are off or no scheme has been chosen.
    return current.type === "enabled" && current.value === name;
  }
}

/**
 * The parent's name lets sanitizeSchemes give the copy actions that are added to the original
 * later.
 */
const makeEditableSchemeCopy = ({
  name,
  value,
}: {
  name: string;
  value: ShortcutScheme;
}): ShortcutScheme => ({
  ...value,
  editable: true,
  parentScheme: name,
});
