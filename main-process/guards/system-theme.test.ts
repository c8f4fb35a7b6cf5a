import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { encode } from "#shared/codec/codec.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { processEnd } from "#testing/process-end.ts";
import { startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

const portalSignal = (value: string) =>
  `/org/freedesktop/portal/desktop: org.freedesktop.portal.Settings.SettingChanged ` +
  `('org.freedesktop.appearance', 'color-scheme', <${value}>)\n`;

const showsTheme = (page: Page, theme: string) =>
  page.waitForFunction((expected) => storeForUi.store.getState().ui.theme === expected, theme);

function profileWithTheme(t: TestContext, ui: Partial<RootState["ui"]>): string {
  const userDataPath = temporaryFolder(t);
  const storedSettings = { ui, _persist: { version: 65 } };
  writeFileSync(join(userDataPath, "application-state"), encode(storedSettings));
  return userDataPath;
}

const onMacOS = { NODE_OPTIONS: `--import=${import.meta.resolve("#testing/macos.preload.ts")}` };

test("on macOS the windows follow the system's setting", async (t) => {
  const program = await startProgram(t, {
    userDataPath: profileWithTheme(t, { selectedThemeValue: "auto" }),
    env: onMacOS,
  });
  const page = await program.window(3);
  for (const colorScheme of ["dark", "light"] as const) {
    await page.emulateMedia({ colorScheme });
    await showsTheme(page, colorScheme);
  }
  assert.doesNotMatch(program.output(), /theme sync/);
});

test("a theme that the user has chosen stays, whatever the system's setting", async (t) => {
  const darkTheme = { theme: "dark", selectedThemeValue: "dark" } as const;
  const program = await startProgram(t, { userDataPath: profileWithTheme(t, darkTheme), env: onMacOS });
  const page = await program.window(3);
  // What the first change does to the theme arrives before the second one.
  for (const colorScheme of ["light", "dark"] as const) {
    await page.emulateMedia({ colorScheme });
    await page.waitForFunction(
      (isDark) => storeForUi.store.getState().nativeTheme.shouldUseDarkColors === isDark,
      colorScheme === "dark",
    );
  }
  const { theme, selectedThemeValue } = await page.evaluate(() => storeForUi.store.getState().ui);
  assert.deepEqual({ theme, selectedThemeValue }, darkTheme);
});

test("in a Flatpak the windows follow the desktop's setting", async (t) => {
  const userDataPath = profileWithTheme(t, { selectedThemeValue: "auto" });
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
