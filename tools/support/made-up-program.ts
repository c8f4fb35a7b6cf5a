import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { Init } from "#shared/records/base-entity.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { bench as run } from "../../bench/support/bench-host.ts";

/** Starts the real program on an empty profile, for pictures of this size that show nothing of this machine. */
export async function startForPictures(size: { width: number; height: number }): Promise<Page> {
  // The shells get a home of their own, so that no name of this machine shows in a prompt.
  const home = temporaryFolder(run);
  for (const file of [".bashrc", ".bash_profile"])
    writeFileSync(join(home, file), "PS1='\\[\\e[32m\\]$\\[\\e[0m\\] '; clear\n");
  const program = await startProgram(run, { env: { HOME: home, SHELL: "/bin/bash" } });
  const page = await program.window(3);
  await page.setViewportSize(size);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  return page;
}

export const changeTheme = (page: Page, theme: "light" | "dark") =>
  page.evaluate((theme) => storeForUi.store.dispatch({ type: "CHANGE_THEME", payload: { theme } }), theme);

export const showVaults = (page: Page) =>
  page.evaluate(() => storeForUi.store.dispatch({ type: "OPEN_VAULTS_TAB", payload: { windowId: 3 } }));

export const saveHost = (page: Page, label: string, os_name: string, fields: Init<HostFields> = {}) =>
  saveRecord<HostFields>(page, "SAVE_HOST", {
    host: new Host({
      label,
      os_name,
      address: "192.0.2.1",
      ssh_config: { identity: { is_visible: false, username: "ada" } },
      ...fields,
    }),
  });
