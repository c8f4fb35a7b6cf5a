import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { encode } from "#shared/codec/codec.ts";
import { processEnd } from "#testing/process-end.ts";
import { startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

const portalSignal = (value: string) =>
  `/org/freedesktop/portal/desktop: org.freedesktop.portal.Settings.SettingChanged ` +
  `('org.freedesktop.appearance', 'color-scheme', <${value}>)\n`;

const showsTheme = (page: Page, theme: string) =>
  page.waitForFunction((expected) => storeForUi.store.getState().ui.theme === expected, theme);

function profileWithAutoTheme(t: TestContext): string {
  const userDataPath = temporaryFolder(t);
  const storedSettings = { ui: { selectedThemeValue: "auto" }, _persist: { version: 65 } };
  writeFileSync(join(userDataPath, "application-state"), encode(storedSettings));
  return userDataPath;
}

test("on macOS the windows follow the system's setting", async (t) => {
  const program = await startProgram(t, {
    userDataPath: profileWithAutoTheme(t),
    env: { NODE_OPTIONS: `--import=${import.meta.resolve("#testing/macos.preload.ts")}` },
  });
  const page = await program.window(3);
  for (const colorScheme of ["dark", "light"] as const) {
    await page.emulateMedia({ colorScheme });
    await showsTheme(page, colorScheme);
  }
  assert.doesNotMatch(program.output(), /theme sync/);
});

test("in a Flatpak the windows follow the desktop's setting", async (t) => {
  const userDataPath = profileWithAutoTheme(t);
  const folder = temporaryFolder(t);
  const signals = join(folder, "signals");
  execFileSync("mkfifo", [signals]);
  const portal = [
    "#!/bin/sh",
    `cd '${folder}'`,
    "[ $1 = call ] && echo '(<uint32 1>,)'",
    "[ $1 = monitor ] && echo $$ >monitor && exec cat <>signals",
    "exit 0",
  ];
  writeFileSync(join(folder, "gdbus"), portal.join("\n"));
  chmodSync(join(folder, "gdbus"), 0o755);

  const program = await startProgram(t, {
    userDataPath,
    env: {
      FLATPAK_ID: "com.vellmar.Vellmar",
      VELLMAR_OFFICIAL_FLATPAK: "1",
      PATH: `${folder}:${process.env.PATH}`,
    },
  });
  const page = await program.window(3);
  await showsTheme(page, "dark");
  appendFileSync(signals, portalSignal("uint32 2"));
  await showsTheme(page, "light");

  // Unparsable lines change nothing, and after three of them the watcher stops listening.
  for (let line = 0; line < 3; line++) appendFileSync(signals, portalSignal("'dark'"));
  await processEnd(Number(readFileSync(join(folder, "monitor"), "utf8")));
  await showsTheme(page, "light");
});
