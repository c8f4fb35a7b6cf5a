import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { virtualScreen } from "./virtual-screen.ts";

/**
 * Presses a key on the virtual screen's own keyboard, so that the browser notices it, too. The key goes to the window
 * on top, once the screen shows as many windows as are expected.
 */
export async function pressInTopWindow(key: string, windowCount: number): Promise<void> {
  const env = { ...process.env, DISPLAY: await virtualScreen() };
  const xdotool = async (...args: string[]) =>
    (await promisify(execFile)("xdotool", args, { env })).stdout.trim().split("\n");
  let windows: string[];
  do windows = await xdotool("search", "--sync", "--onlyvisible", "--class", "chromium");
  while (windows.length < windowCount);
  await xdotool("windowfocus", "--sync", windows.at(-1)!, "key", key);
}
