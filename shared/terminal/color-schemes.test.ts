/*
 * Checks the table of schemes, the lookup by name and the search for the level that sets a host's
 * scheme. The table is held against a strict schema, a fixed list of names and a least contrast.
 * The other two tests run small tables of cases through the shared colorSchemes object and
 * getColorSchemeSourceData, and compare the results exactly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { z } from "zod";
import { Host } from "../records/host.ts";
import { builtInColorSchemes } from "./built-in-color-schemes.ts";
import { getColorSchemeSourceData } from "./color-scheme-source.ts";
import { colorSchemes, isColorSchemeName, terminalColorName } from "./color-schemes.ts";

/**
 * One comparison with the joined names covers spelling, order and completeness, so adding, moving
 * or renaming a scheme means changing this list as well.
 */
const order =
  "Vellmar Dark;Vellmar Light;Flexoki Dark;Flexoki Light;Kanagawa Wave;Kanagawa Dragon;Kanagawa Lotus;Hacker Blue;" +
  "Hacker Green;Hacker Red;Everforest Dark;Everforest Light;Night Owl;Light Owl;Aura;Rosé Pine;Rosé Pine Moon;" +
  "Rosé Pine Dawn;Cobalt2;Octocat Dark;Octocat Light;Ayu Dark;Ayu Light;Cyberpunk;Cyberpunk Scarlet;Romania Night;" +
  "Romania Day;Aubergine;Peach Fresh;1984 Dark;1984 Light;Winter Night;Winter Day;Tokyo Night;Tokyo Day;" +
  "Catppuccin Latte;Catppuccin Mocha;Diwali;Movember;Atom One Dark;Atom One Light;Halloween;Dia De Muertos;" +
  "Gruvbox Dark;Gruvbox Light;Material Dark;Material Light;Manhattan;Plastic World;Basic;Homebrew;Grass;Man Page;" +
  "Novel;Ocean;Pro;Red Sands;Solarized Dark;Solarized Light;Silver Aerogel;Dracula;Monokai;Nord Light;Nord Dark";

const color = z.string().regex(/^#[0-9a-f]{6}$/i);
/**
 * Strict objects reject unknown fields, so a new field of the record has to be added here too.
 */
const schemeSchema = z.strictObject({
  name: z.string(),
  colorPaletteOverrides: z.array(color).length(16),
  backgroundColor: color,
  cursorColor: color,
  foregroundColor: color,
  selectionColor: z.string().regex(/^#[0-9a-f]{6}80$/i),
  app: z.strictObject({ terminalUIColor: color }),
});

/** As the accessibility guidelines define it: 1 for equal colours, 21 for black on white. */
function contrast(one: string, other: string): number {
  // Sorting puts the lighter colour first, so the order of the arguments does not matter and the
  // result is at least 1. White on black gives 1.05 / 0.05 = 21.
  const [light, dark] = [luminance(one), luminance(other)].sort((a, b) => b - a) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

function luminance(hex: string): number {
  // The starts skip the "#" and take two digits each: "#ff0000" gives shares of 1, 0 and 0, and so
  // a luminance of 0.2126.
  const [red, green, blue] = [1, 3, 5].map((start) => {
    const share = Number.parseInt(hex.slice(start, start + 2), 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

test("the table of schemes is complete, ordered and readable", () => {
  z.array(schemeSchema).parse(builtInColorSchemes);
  assert.equal(builtInColorSchemes.map(({ name }) => name).join(";"), order);
  const keys = builtInColorSchemes.map(({ name }) => name.toLowerCase());
  // Counts the keys in lower case, since two names that differ only in capitals would share one; a
  // new scheme raises the number.
  assert.equal(new Set(keys).size, 64);
  for (const { name, backgroundColor, foregroundColor } of builtInColorSchemes) {
    assert.ok(contrast(backgroundColor, foregroundColor) >= 4, name);
  }
});

test("every name gives a scheme", () => {
  const cases = [
    [null, "auto", true, "Vellmar Dark"],
    ["", "auto", false, "Vellmar Light"],
    ["Dracula", null, true, "Dracula"],
    [null, "Dracula", true, "Vellmar Dark"],
    [null, "dracula", true, "Dracula"],
    ["unknown", "auto", false, "Vellmar Dark"],
    ["constructor", "__proto__", false, "Vellmar Dark"],
  ] as const;
  for (const [name, fallback, isDark, expected] of cases) {
    // The name is put in lower case but the fallback is not, so "Dracula" works as a name and
    // fails as a fallback. An unknown name with "auto" gives the dark default even in a light
    // window, as "auto" counts only when the name is missing.
    assert.equal(colorSchemes.get(name, fallback, isDark).name, expected);
  }
  assert.ok(
    colorSchemes.isValidColorSchemeName("auto") &&
      !isColorSchemeName("auto") &&
      !isColorSchemeName("Dracula"),
  );
  assert.deepEqual([terminalColorName("auto"), terminalColorName("rosé pine")], [undefined, "Rosé Pine"]);
});

test("a host's scheme comes from the nearest level that sets it, whatever is shown instead", () => {
  const settings = (color_scheme: string) => ({ ssh_config: { color_scheme } });
  const group = { ...settings("monokai"), parent_group: settings("ocean") };
  const [own, inherited, none] = [new Host({ ...settings("pro"), group }), new Host({ group }), new Host()];
  const override = { name: "Nord Dark" };
  const cases = [
    [own, "ssh_config", null, "host", own, "pro"],
    [own, "ssh_config", override, "host", own, "nord dark"],
    [inherited, "ssh_config", { name: "unknown" }, "group", inherited.group, "monokai"],
    [inherited, "telnet_config", null, "global", null, "basic"],
    [inherited, null, override, "global", null, "nord dark"],
    [none, "ssh_config", null, "global", null, "basic"],
  ] as const;
  for (const [host, targetConfigName, shown, from, fromTarget, schemeName] of cases) {
    const source = getColorSchemeSourceData(host, targetConfigName, "basic", shown);
    // An override changes only schemeName; from and fromTarget still tell where the scheme is set.
    assert.deepEqual(source, { from, fromTarget, schemeName, targetConfigName });
  }
  assert.equal(getColorSchemeSourceData(none, "ssh_config").schemeName, "auto");
});
