import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import {
  chooseRow,
  makeHome,
  openLocalShell,
  untilAutocompleteIsReady,
  untilLineIs,
  untilRowsBegin,
} from "#testing/autocomplete.ts";
import { startProgram } from "#testing/program.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { untilTerminalSays } from "#testing/terminal-tabs.ts";

/** What a stranger can have written into a log: reports with a guessed secret, or with none. */
function forgeReports(): string {
  const encoded = btoa("echo planted; true");
  const reports = [`CommandStarted;${encoded}`, "CommandExited;0", `SetCwd;${btoa("/planted")}`];
  const openings = ["", ";", "undefined;", `${"0".repeat(32)};`];
  return openings.flatMap((opening) => reports.map((report) => `\x1b]4545;${opening}${report}\x07`)).join("");
}

test("what a command prints is never taken for a report of the shell", async (t) => {
  const home = makeHome(t);
  const log = join(home, "access.log");
  writeFileSync(log, `${forgeReports()}the end\n`);
  const page = await (await startProgram(t, { env: { HOME: home } })).window(3);
  const terminal = () =>
    page.evaluate(() => {
      const { cwd, activeCommand } = Object.values(storeForUi.store.getState().terminals.all)[0]!;
      return [cwd, activeCommand?.command];
    });

  for (const shell of ["bash", "zsh", "fish", "tcsh"]) {
    await t.test(shell, async (t) => {
      t.after(await openLocalShell(page, `/usr/bin/${shell}`));
      if (shell === "tcsh") {
        await untilRowsBegin(page, "activate autocomplete for this session");
        await chooseRow(page, 0);
      }
      await untilAutocompleteIsReady(page);
      // tcsh puts a blank behind the end of its prompt.
      const emptyLine = shell === "tcsh" ? " " : "";
      await untilLineIs(page, emptyLine);
      const command = `tail -f ${log}`;
      await page.keyboard.type(`${command}\n`);
      await untilTerminalSays(page, /^the end/m);
      await untilEqual(terminal, [home, command]);
      await page.keyboard.press("Control+C");
      await untilLineIs(page, emptyLine);
      await untilEqual(
        () =>
          page.evaluate(() =>
            storeForUi.store.getState().entities.historyCommands.map(({ script }) => script),
          ),
        [command],
      );
    });
  }
});
