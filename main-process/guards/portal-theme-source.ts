import { execFile, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { logger } from "#shared/logger/logger.ts";
import type { NativeThemeState } from "#shared/state/native-theme.ts";
import type { ThemeSource } from "./system-theme.ts";

const BUS_NAME = "org.freedesktop.portal.Desktop";
const OBJECT_PATH = "/org/freedesktop/portal/desktop";
const INTERFACE = "org.freedesktop.portal.Settings";
const NAMESPACE = "org.freedesktop.appearance";
const KEY = "color-scheme";
const SIGNAL = "SettingChanged";
/** The portal's value for a preference of dark colours. */
const DARK = 1;

const COMMAND_PATIENCE_MS = 5000;
const FAILURES_ALLOWED = 3;

const address = ["--session", "--dest", BUS_NAME, "--object-path", OBJECT_PATH];

/**
 * The desktop's own setting, which a program in a Flatpak sees through the desktop portal only. Rejects when the
 * portal does not answer.
 */
export async function openPortalThemeSource(): Promise<ThemeSource> {
  await gdbus("help").catch(() => {
    throw new Error(
      "gdbus is not available on this system. It is required for XDG color-scheme detection in Flatpak.",
    );
  });
  const output = await gdbus("call", ...address, "--method", `${INTERFACE}.ReadOne`, NAMESPACE, KEY);
  const current = parseTheme(output);
  if (!current) throw new Error(`Failed to parse color-scheme from gdbus output: ${output}`);

  return (deliver) => {
    deliver(current);
    return followSetting(deliver);
  };
}

function followSetting(deliver: (theme: NativeThemeState) => void) {
  const monitor = spawn("gdbus", ["monitor", ...address], { stdio: ["ignore", "pipe", "ignore"] });
  const stop = () => {
    process.off("exit", stop);
    monitor.kill();
  };
  process.on("exit", stop);

  let failures = 0;
  const fail = (message: string, error?: unknown) => {
    failures += 1;
    logger.exception(message, error);
    if (failures < FAILURES_ALLOWED) return;
    logger.exception(`gdbus monitor stopped after ${failures} consecutive failures`);
    stop();
  };
  monitor.on("error", (error) => fail("gdbus monitor process error", error));
  createInterface(monitor.stdout).on("line", (line) => {
    if (failures >= FAILURES_ALLOWED || ![SIGNAL, NAMESPACE, KEY].every((word) => line.includes(word)))
      return;
    const theme = parseTheme(line);
    if (!theme) return fail("Failed to parse D-Bus color-scheme signal");
    failures = 0;
    deliver(theme);
  });
  return stop;
}

/** Parses the value from output such as "(<uint32 1>,)". */
function parseTheme(text: string): NativeThemeState | undefined {
  const value = /<uint32\s+(\d+)>/.exec(text)?.[1];
  return value === undefined ? undefined : { shouldUseDarkColors: Number(value) === DARK };
}

async function gdbus(...args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)("gdbus", args, { timeout: COMMAND_PATIENCE_MS });
  return stdout;
}
