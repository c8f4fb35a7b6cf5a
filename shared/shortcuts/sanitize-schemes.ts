import type { SchemeCollection } from "./default-schemes.ts";
import { sanitizeShortcut } from "./keys.ts";

/**
 * Adapts stored schemes to this version: built-in ones are reset, copies get every action of their original and keep
 * only their own keys, and every shortcut is normalised.
 */
export function sanitizeSchemes(stored: SchemeCollection, presets: SchemeCollection): SchemeCollection {
  const schemes = { ...stored, ...presets };
  const fallbackParent = Object.values(presets)[0]!;
  return Object.fromEntries(
    Object.entries(schemes).map(([name, scheme]) => {
      const parent = schemes[scheme.parentScheme ?? ""] ?? fallbackParent;
      const shortcuts = parent.shortcuts.map((inherited) => {
        const { shortcut } = scheme.shortcuts.find(({ type }) => type === inherited.type) ?? inherited;
        return { ...inherited, shortcut: sanitizeShortcut(shortcut) };
      });
      const mod = sanitizeShortcut(scheme.mod || parent.mod) ?? "";
      const paneMod = sanitizeShortcut(scheme.paneMod || parent.paneMod) ?? "";
      return [name, { ...scheme, shortcuts, mod, paneMod }];
    }),
  );
}
