import { join } from "node:path";
import { Browser } from "./browser/browser.ts";
import type { Bounds } from "./browser/browser-page.ts";
import { HeldServer } from "./pages/held-server.ts";
import { type InstanceLock, takeInstanceLock } from "./single-instance.ts";

export interface WindowOptions {
  /** Path of the page, without its query. */
  page: string;
  query?: Record<string, string>;
  bounds: Bounds;
}

interface LaunchOptions {
  userDataPath: string;
  /** The arguments to hand over if another instance is already running. */
  args: string[];
  firstWindow: WindowOptions;
  /** Window ids count up from here; lower ids belong to processes without a window. */
  firstWindowId: number;
  /** Lets a test click through the windows. */
  hasDebuggingPort: boolean;
}

export interface Launch {
  options: LaunchOptions;
  lock: InstanceLock;
  server: HeldServer;
  browser: Browser;
}

/**
 * The first steps of a start: takes the instance lock and launches the browser with the first window. The browser
 * is the slowest part to start, so this module loads nothing else. Returns undefined if another instance is
 * running, which then has the arguments.
 */
export async function launch(options: LaunchOptions): Promise<Launch | undefined> {
  const { userDataPath, args, firstWindow, firstWindowId, hasDebuggingPort } = options;
  const lock = await takeInstanceLock(userDataPath, args);
  if (!lock) return undefined;
  const server = await HeldServer.listen();
  const browser = new Browser({
    profileFolder: browserFolder(userDataPath),
    address: windowAddress(server.origin, firstWindow, firstWindowId),
    bounds: firstWindow.bounds,
    hasDebuggingPort,
  });
  return { options, lock, server, browser };
}

export const browserFolder = (userDataPath: string) => join(userDataPath, "browser");

export const windowAddress = (origin: string, { page, query }: WindowOptions, id: number) =>
  `${origin}/${page}?${new URLSearchParams({ ...query, id: String(id) })}`;
