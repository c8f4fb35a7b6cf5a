/*
 * Checks functions for avatars, counts and colour schemes by their results alone, without a
 * browser.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getLettersForAvatar } from "../avatars/get-letters-for-avatar.ts";
import { mapSchemeToThemeData } from "../colors/theme-data.ts";
import { formatEntitiesCounts, formatEntitiesCountsWithNumbers, pluralize } from "../text/format-counts.ts";

test("an avatar's letters come from the name, else from the address", () => {
  // A name gives the first letters of its first and last word, even with `letters: 1`; that limit
  // shortens only what comes from an address. Signs around the letters are skipped, and an emoji
  // counts as one letter although it takes two code units.
  const cases: [Parameters<typeof getLettersForAvatar>[0], string][] = [
    [{ email: "x@example.com", fullName: "Ada" }, "A"],
    [{ email: "x@example.com", fullName: "Ada King Lovelace", letters: 1 }, "AL"],
    [{ email: "ada.king-lovelace@example.com" }, "ak"],
    [{ email: "ada.king@example.com", letters: 1 }, "a"],
    [{ email: "_a+@example.com" }, "a"],
    [{ email: "@example.com" }, ""],
    [{ email: "", fullName: "😀 Smile" }, "😀S"],
  ];
  for (const [owner, letters] of cases) assert.equal(getLettersForAvatar(owner), letters);
});

test("counts are formatted as a phrase, leaving out those that are zero", () => {
  // The singular brings its own article, so a count of 1 reads "a group" and 3 reads just
  // "groups".
  const groups = (count: number) => ({ count, singular: "a group", plural: "groups" });
  const hosts = (count: number) => ({ count, singular: "a host", plural: "hosts" });
  assert.equal(formatEntitiesCounts([groups(1), hosts(3)]), "a group and hosts");
  assert.equal(formatEntitiesCounts([groups(0), hosts(1)]), "a host");
  assert.equal(formatEntitiesCounts([groups(0)]), "");
  // The counts are 1, 2 and 3, which covers singular, plural, the comma and the final "and".
  const nouns = ["group", "host", "key"].map((singular, index) => ({
    count: index + 1,
    singular,
    plural: `${singular}s`,
  }));
  assert.equal(formatEntitiesCountsWithNumbers(nouns), "1 group, 2 hosts and 3 keys");
  assert.equal(pluralize("participant", 0), "participants");
});

test("a scheme's preview takes the coloured part of its palette", () => {
  const { schemeName, redColor, cyanColor } = mapSchemeToThemeData({
    name: "Rosé Pine",
    backgroundColor: "",
    cursorColor: "",
    foregroundColor: "",
    selectionColor: "",
    colorPaletteOverrides: ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"],
  });
  // Red is at index 1 of the palette and cyan at index 6. The name is put in lower case and keeps
  // its accent.
  assert.deepEqual([schemeName, redColor, cyanColor], ["rosé pine", "red", "cyan"]);
});
