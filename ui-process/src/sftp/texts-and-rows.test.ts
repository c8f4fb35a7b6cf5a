import assert from "node:assert/strict";
import { test } from "node:test";
import { emptyAttributes, makeFileEntry } from "#shared/files/file-entry.ts";
import { deleteFileTypeAppAssociation, saveFileTypeAppAssociation, sftp } from "#shared/state/sftp.ts";
import { dateText, remainingText, sizeText } from "./file-texts.ts";
import { pathSegments } from "./header/path-segments.ts";
import {
  percentageOf,
  type RowEvent,
  transferAdded,
  transferChanged,
  transferStreams,
} from "./transfers/transfer-rows.ts";

test("a path is shown as at most five segments, each leading to its folder", () => {
  const cases: [path: string, hasDrives: boolean, segments: string[]][] = [
    ["/", false, ["/ /"]],
    ["/home/user", false, ["home /home", "user /home/user"]],
    ["/a/b/c/d/e", false, ["... /a/b", "c /a/b/c", "d /a/b/c/d", "e /a/b/c/d/e"]],
    ["C:/", true, ["C: C:"]],
    ["C:/a/b/c/d", true, ["C: C:", "... C:/a", "b C:/a/b", "c C:/a/b/c", "d C:/a/b/c/d"]],
  ];
  for (const [path, hasDrives, segments] of cases) {
    assert.deepEqual(
      pathSegments(path, hasDrives).map(({ label, target }) => `${label} ${target}`),
      segments,
    );
  }
});

test("sizes, times and dates read well at their limits", () => {
  assert.deepEqual([0, 1023, 1536, 300e6].map(sizeText), ["0 B", "1023 B", "1.50 KB", "286.10 MB"]);
  assert.deepEqual(
    [-5, 1500, 150_000, 3_600_000, 800 * 86_400_000].map(remainingText),
    ["1 second", "1 second", "2 minutes", "1 hour", "2 years"].map((time) => `about ~${time} remaining`),
  );
  assert.equal(dateText(1e18), "");
});

test("a file's time is that of the zone which the user is in now, in summer and winter", (t) => {
  const { TZ } = process.env;
  t.after(() => {
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  const timesIn = (zone: string, winterHours = 0, summerHours = 0) => {
    process.env.TZ = zone;
    const times = [Date.UTC(2026, 0, 1, winterHours), Date.UTC(2026, 6, 1, summerHours)];
    return times.map((time) => dateText(time / 1000));
  };
  assert.deepEqual(timesIn("Europe/Berlin"), timesIn("UTC", 1, 2));
  assert.deepEqual(timesIn("America/New_York"), timesIn("UTC", -5, -4));
});

test("a copy's row counts skipped bytes as done, and ignores failures once it is discarded", () => {
  const item = { origin: makeFileEntry(emptyAttributes, "a"), path: "a" };
  const place = { sessionId: "", path: "/" };
  const rowAfter = (length: number, ...events: RowEvent[]) =>
    [
      transferAdded({ id: "1", source: place, destination: place, filesCount: 3, length, item }),
      ...events.map((event) => transferChanged({ id: "1", event })),
    ].reduce(transferStreams, [])[0]!;
  const report = {
    percentage: 40,
    transferred: 40,
    length: 100,
    remaining: null,
    speed: 0,
    filesCount: 3,
    filesTransferred: 0,
    item,
  };
  assert.equal(
    percentageOf(
      rowAfter(100, { type: "skip", items: 2, files: 2, bytes: 20 }, { type: "progress", ...report }),
    ),
    60,
  );
  assert.equal(percentageOf(rowAfter(0)), 100);

  const failure: RowEvent = {
    type: "error",
    deferredFiles: [{ source: item, destination: "a", error: "full" }],
  };
  assert.equal(rowAfter(100, failure).itemsWithError.length, 1);
  assert.equal(rowAfter(100, { type: "discard" }, failure).itemsWithError.length, 0);
});

test("a file type has one application, whatever the case of its extension", () => {
  const { fileTypeAppAssociations } = [
    saveFileTypeAppAssociation({ type: "TXT", appPath: "first" }),
    saveFileTypeAppAssociation({ type: "log", appPath: "pager" }),
    saveFileTypeAppAssociation({ type: "txt", appPath: "second" }),
    deleteFileTypeAppAssociation({ type: "LOG", appPath: "pager" }),
  ].reduce(sftp, sftp.getInitialState());
  assert.deepEqual(fileTypeAppAssociations, [{ type: "txt", appPath: "second" }]);
});
