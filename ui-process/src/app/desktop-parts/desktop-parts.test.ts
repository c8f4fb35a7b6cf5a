/*
 * Checks the logic behind the desktop parts without drawing anything: matching key presses with
 * accelerator texts, and listing, searching and selecting in a folder. Key events and folder
 * entries are plain made-up objects. In the second test the order of steps matters, because the
 * search remembers earlier keys and a mocked clock decides when it forgets them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { FolderEntry } from "#native/desktop-shell/file-choice.ts";
import { findByKey, listEntries, selectEntries } from "../../base/desktop/folder-listing.ts";
import { isAccelerator } from "./accelerator.ts";

test("a key press is matched with the text of an accelerator", () => {
  /** "ф/a ctrl" is the key that types ф where a Latin keyboard has its A. */
  const press = (text: string) => {
    const [pressed = "", ...held] = text.split(" ");
    // "ф/a" gives the key ф with the code KeyA. Without a slash the place is the key itself, so
    // "N" gives KeyN, while "," gets an empty code.
    const [key = "", place = key] = pressed.split("/");
    const has = (name: string) => held.includes(name);
    return {
      key,
      code: /^[a-z]$/i.test(place) ? `Key${place.toUpperCase()}` : "",
      ctrlKey: has("ctrl"),
      shiftKey: has("shift"),
      altKey: has("alt"),
      metaKey: has("meta"),
    } as KeyboardEvent;
  };
  // Node's user agent names no Macintosh, so CmdOrCtrl means Ctrl here on whatever system the test
  // runs.
  const cases: [accelerator: string, pressed: string, fits: boolean][] = [
    ["CmdOrCtrl+,", ", ctrl", true],
    ["CmdOrCtrl+,", ",", false],
    ["CmdOrCtrl+Plus", "+ ctrl shift", true],
    ["CmdOrCtrl+Plus", "+ ctrl", true],
    ["CmdOrCtrl+-", "- ctrl", true],
    ["Ctrl+Shift+N", "N ctrl shift", true],
    ["Ctrl+Shift+N", "n ctrl", false],
    ["Ctrl+Shift+N", "N ctrl shift alt", false],
    // A non-Latin layout is matched by key position; a French keyboard has its A in a different place.
    ["CmdOrCtrl+A", "ф/a ctrl", true],
    ["CmdOrCtrl+A", "q/a ctrl", false],
    ["CmdOrCtrl+A", "a/q ctrl", true],
    ["Alt+Up", "ArrowUp alt", true],
  ];
  for (const [accelerator, pressed, fits] of cases) {
    assert.equal(isAccelerator(press(pressed), accelerator), fits, `${accelerator} and ${pressed}`);
  }
});

test("a folder is listed, searched and selected like any list", (t) => {
  const entry = (name: string, isFolder = false): FolderEntry => {
    return { name, path: `/${name}`, isFolder, size: 0, modifiedAt: new Date(0) };
  };
  const all = [
    entry("b10.pem"),
    entry("b9.PEM"),
    entry("notes.txt"),
    entry(".ssh", true),
    entry("keys", true),
  ];
  const filters = [{ name: "Keys", extensions: ["pem"] }];
  const names = (entries: FolderEntry[]) => entries.map(({ name }) => name).join();
  const shown = listEntries(all, { filters }, false);
  // Folders come first and pass the filter, "pem" also matches ".PEM", and numbers are compared by
  // value, so b9 precedes b10. The hidden .ssh appears only when the last argument is true.
  assert.equal(names(shown), "keys,b9.PEM,b10.pem");
  assert.equal(names(listEntries(all, {}, true)), ".ssh,keys,b9.PEM,b10.pem,notes.txt");

  assert.equal(findByKey(shown, 1, "b")?.name, "b10.pem");
  // Row 2 is the last one, so the arrow stays there.
  assert.equal(findByKey(shown, 2, "ArrowDown")?.name, "b10.pem");
  assert.equal(findByKey(shown, -1, "x"), undefined);

  // The row that a key leads to is the one from which the next key goes on.
  const files = ["..", "Desktop", "Docs", "openbox.pid", "dots", "done"].map((name) => ({ name }));
  let current = 0;
  const type = (keys: string) => {
    // A key without a match leaves the current row as it is.
    for (const key of keys) current = files.indexOf(findByKey(files, current, key) ?? files[current]!);
    return files[current]!.name;
  };
  let now = 1e9;
  t.mock.method(performance, "now", () => now);
  // "d" leads from the first row to Desktop, then "do" to Docs; the "t" that follows at once makes
  // it "dot" and finds dots.
  assert.equal(type("do"), "Docs");
  assert.equal(type("t"), "dots");
  now += 2000;
  assert.equal(type("o"), "openbox.pid");
  now += 2000;
  // A repeated letter steps through its matches and wraps around: from openbox.pid to dots, done
  // and then Desktop.
  assert.equal(type("ddd"), "Desktop");
  now += 2000;
  // "do" finds Docs and "doz" finds nothing, so the row stays.
  assert.equal(type("doz"), "Docs");
  now += 2000;
  current = 0;
  assert.equal(type("d"), "Desktop");
  // The clock stands still here, so only the moved row can make the search drop the "d"; otherwise
  // "do" would find Docs.
  current = 0;
  assert.equal(type("o"), "openbox.pid", "after an arrow key the user begins anew");

  const [keys, b9, b10] = shown as [FolderEntry, FolderEntry, FolderEntry];
  const paths = shown.map(({ path }) => path);
  // Shift takes the whole range from the selected row to the clicked one, including b9 between
  // them.
  assert.deepEqual(selectEntries(["/keys"], b10.path, paths, { shiftKey: true }), [
    "/keys",
    "/b9.PEM",
    "/b10.pem",
  ]);
  // Ctrl on a selected row removes just that row, while a plain click replaces the whole
  // selection.
  assert.deepEqual(selectEntries(["/keys", "/b9.PEM"], keys.path, paths, { ctrlKey: true }), ["/b9.PEM"]);
  assert.deepEqual(selectEntries(["/keys"], b9.path, paths, {}), ["/b9.PEM"]);
});
