import assert from "node:assert/strict";
import { test } from "node:test";
import type { Area } from "#native/desktop-shell/browser/browser-page.ts";
import { placeByFocusedWindow } from "./placement.ts";

const area = (x: number, y: number, width: number, height: number): Area => ({ x, y, width, height });

test("a new window opens next to the focused one, within its screen", () => {
  const screen = area(1000, 30, 1600, 900);
  const place = (bounds: Area, minimum = {}, maximum = {}) =>
    placeByFocusedWindow({ place: { bounds, state: "normal" }, workArea: screen }, minimum, maximum);

  assert.deepEqual(place(area(1100, 50, 800, 600)), area(1132, 82, 800, 600));
  assert.deepEqual(place(area(1100, 50, 500, 600), { width: 720 }), area(1132, 82, 720, 600));
  assert.deepEqual(place(area(1800, 400, 800, 530)), area(1000, 62, 800, 530));
  const settings = { width: 1100, height: 680 };
  assert.deepEqual(place(area(1000, 30, 1600, 900), settings, settings), area(1032, 62, 1100, 680));
  const larger = { width: 2000, height: 1000 };
  assert.deepEqual(place(area(1100, 50, 800, 600), larger, larger), area(1000, 50, 1600, 880));
  const maximized = area(1000, 49, 1600, 881);
  assert.deepEqual(place(maximized), maximized);
  assert.equal(placeByFocusedWindow(undefined), undefined);
});
