/** The browser cannot show a window on this machine. The message is one sentence for the user, with the remedy. */
export class BrowserStartError extends Error {
  override name = "BrowserStartError";
}

const knownCauses: [sign: RegExp, explanation: string][] = [
  [
    /Missing X server|platform failed to initialize|cannot open display/i,
    "Vellmar finds no screen for its windows: start it from a desktop session, or set DISPLAY to one.",
  ],
  [
    /No usable sandbox|SUID sandbox helper|move to new namespace/i,
    'The browser that shows the windows cannot start its sandbox: install the package "chromium-sandbox", or allow unprivileged user namespaces.',
  ],
  [
    /SingletonLock: Permission denied/i,
    "The browser that shows the windows may not use Vellmar's folder, as a snap may use no hidden one: install Chrome or Edge, or name a folder that is not hidden with --user-data-dir.",
  ],
];

/** Reads the cause from what a browser has written before it ended without a window. */
export function explainFailedStart(output: string): BrowserStartError {
  const known = knownCauses.find(([sign]) => sign.test(output));
  if (known) return new BrowserStartError(known[1]);
  const lines = output.trim().split("\n");
  const cause = lines.find((line) => line.includes("FATAL")) ?? lines.at(-1);
  return new BrowserStartError(
    `The browser that shows the windows could not start${cause ? ` (${cause})` : ""}: install Chromium, or name a working browser in VELLMAR_BROWSER.`,
  );
}

export const profileIsHeld = () =>
  new BrowserStartError(
    "A browser from an earlier start of Vellmar is still running and takes the new windows: end it, then start Vellmar again.",
  );
