import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Snippet } from "#shared/records/snippet.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { showSnippets } from "#testing/snippets.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalHasFocus } from "#testing/terminal-tabs.ts";

test("a script with tabs and a broadcast paste reach all hosts, of which only one is shown", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const targetHosts = [];
  for (const label of ["one", "two", "three", "four", "five"]) targetHosts.push(await saveHost(label));

  const folder = temporaryFolder(t);
  const body = Array.from({ length: 300 }, (_, index) => `\tline ${index}\t\tend`).join("\n");
  // Each session has a port of its own at the client's end.
  const script = `cd ${folder}\ncat > "$SSH_CLIENT" << 'END'\n${body}\nEND\n\tmv "$SSH_CLIENT"\t"done $SSH_CLIENT"`;
  await saveRecord(page, "SET_SNIPPET", new Snippet({ label: "Spread", script, targetHosts }));
  await showSnippets(page);
  await card(page, "Spread").dblclick();
  const written = () => readdirSync(folder).filter((name) => name.startsWith("done "));
  await untilEqual(() => written().length, 5);
  for (const name of written()) assert.equal(readFileSync(join(folder, name), "utf8"), `${body}\n`);

  await untilTerminalHasFocus(page);
  await page.keyboard.press("Control+Alt+B");
  await page.getByRole("button", { name: "Broadcast", pressed: true }).waitFor();
  // A terminal that fails holds up no other.
  await page.evaluate(() => {
    const other = [...singletonsForUi.mediatorPool.values()].find(
      ({ terminalApi }) => terminalApi.textareaElement !== document.activeElement,
    );
    other!.terminalApi.paste = () => {
      throw new Error("This terminal takes no paste");
    };
    return navigator.clipboard.writeText("echo $SSH_CLIENT >> pasted");
  });
  await page.keyboard.press("Control+Shift+V");
  await page.waitForFunction(() => {
    const shown = [...singletonsForUi.mediatorPool.values()].map(({ terminalApi }) =>
      terminalApi.serialize(),
    );
    return shown.filter((text) => text.includes(">> pasted")).length === 4;
  });
  await page.keyboard.press("Enter");
  const file = join(folder, "pasted");
  await untilEqual(() => (existsSync(file) ? new Set(readFileSync(file, "utf8").split("\n")).size : 0), 5);
});
