import type { Bounds } from "#native/desktop-shell/browser/browser-page.ts";
import type { WindowOptions } from "#native/desktop-shell/launch.ts";

export const minimumPrimarySize = { width: 720, height: 440 };

const defaultBounds: Bounds = { width: 1280, height: 800 };

export function primaryWindowOptions(bounds: Bounds = defaultBounds): WindowOptions {
  return { page: "ui-process/src/app/main.html", query: { type: "primary" }, bounds };
}
