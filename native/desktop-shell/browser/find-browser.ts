import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { BrowserStartError } from "./browser-start-error.ts";

const usualPlaces: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  ],
  win32: [process.env.ProgramFiles, process.env["ProgramFiles(x86)"], process.env.LocalAppData].flatMap(
    (folder) =>
      folder
        ? [
            join(folder, "Google\\Chrome\\Application\\chrome.exe"),
            join(folder, "Chromium\\Application\\chrome.exe"),
            join(folder, "Microsoft\\Edge\\Application\\msedge.exe"),
          ]
        : [],
  ),
};

/** On Ubuntu the last one only starts the snap. */
const commands = ["chromium", "google-chrome", "google-chrome-stable", "microsoft-edge", "chromium-browser"];

/** A snap may not use hidden folders, such as the usual one for the program's data. */
const isSnap = (path: string) => path.startsWith("/snap/");

/** The browser that draws the program's windows: the one that the user named, or the first one found. */
export function findBrowser(): string {
  const chosen = process.env.VELLMAR_BROWSER;
  if (chosen) return chosen;
  const folders = (process.env.PATH ?? "").split(delimiter);
  const candidates = [
    ...commands.flatMap((command) => folders.map((folder) => join(folder, command))),
    ...(usualPlaces[process.platform] ?? []),
  ];
  const found = candidates.filter((path) => existsSync(path));
  const best = found.find((path) => !isSnap(path)) ?? found[0];
  if (best) return best;
  throw new BrowserStartError(
    "No browser was found to show the windows: install Chromium, or name a browser in VELLMAR_BROWSER.",
  );
}
