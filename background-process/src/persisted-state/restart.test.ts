import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import type { Page } from "playwright-core";
import type { Action } from "#shared/actions/create-action.ts";
import { setSorting } from "#shared/state/sorting.ts";
import { changeFontSize } from "#shared/state/terminal-settings.ts";
import { changeTheme } from "#shared/state/ui.ts";
import { startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

const dispatch = (page: Page, action: Action) =>
  page.evaluate((sent) => void storeForUi.store.dispatch(sent), action);

/** Resolves once the window's copy of the state has these settings. */
const hasSettings = (page: Page, expected: { theme: string; fontSize: number; sortHostsBy: string }) =>
  page.waitForFunction(({ theme, fontSize, sortHostsBy }) => {
    const { ui, globalTerminalSettings, sorting } = storeForUi.store.getState();
    return (
      ui.theme === theme && globalTerminalSettings.fontSize === fontSize && sorting.hosts.by === sortHostsBy
    );
  }, expected);

test("settings reach every window at once and survive a killed background process", async (t) => {
  const userDataPath = temporaryFolder(t);
  const program = await startProgram(t, { userDataPath });
  const windows = [await program.window(3)];
  for (const id of [4, 5]) {
    await program.startAgain(["--new-window"]);
    windows.push(await program.window(id));
  }
  await dispatch(windows[0]!, changeTheme({ theme: "dark" }));
  await dispatch(windows[1]!, changeFontSize(21));
  await dispatch(windows[2]!, setSorting({ tab: "hosts", sort: "date", reverse: true }));
  for (const page of windows) await hasSettings(page, { theme: "dark", fontSize: 21, sortHostsBy: "date" });

  killBackgroundProcess(program.process.pid!);
  await dispatch(windows[1]!, changeFontSize(22));
  await hasSettings(windows[0]!, { theme: "dark", fontSize: 22, sortHostsBy: "date" });
  await program.quit();

  const next = await startProgram(t, { userDataPath });
  await hasSettings(await next.window(3), { theme: "dark", fontSize: 22, sortHostsBy: "date" });
});

function killBackgroundProcess(programId: number): void {
  const children = readFileSync(`/proc/${programId}/task/${programId}/children`, "utf8").trim().split(" ");
  const background = children.find((id) =>
    readFileSync(`/proc/${id}/cmdline`, "utf8").includes("start-background"),
  );
  assert.ok(background);
  process.kill(Number(background), "SIGKILL");
}
