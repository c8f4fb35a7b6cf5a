import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { connectToWindows } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { virtualScreen } from "#testing/virtual-screen.ts";
import { getPagesFolder } from "../../main-process/pages-folder.ts";
import { DesktopShell } from "./desktop-shell.ts";
import { chooseFiles, showMessageBox } from "./dialogs.ts";
import type { FileChoice } from "./file-choice.ts";
import { launch } from "./launch.ts";
import type { MessageBox } from "./message-box.ts";

async function startShell(t: TestContext) {
  process.env.DISPLAY = await virtualScreen();
  const userDataPath = temporaryFolder(t);
  const launched = await launch({
    userDataPath,
    args: [],
    firstWindow: {
      page: "ui-process/src/app/desktop-dialogs/main.html",
      bounds: { width: 900, height: 700 },
    },
    firstWindowId: 3,
    hasDebuggingPort: true,
  });
  const shell = new DesktopShell(launched!, getPagesFolder);
  t.after(() => shell.close());
  const window = shell.firstWindow;
  window.onConnected(() => {});
  await window.loaded;
  const context = await connectToWindows(t, userDataPath);
  return { shell, window, page: context.pages()[0]!, userDataPath };
}

const question: MessageBox = {
  type: "warning",
  title: "Delete",
  message: "Delete it?",
  buttons: ["Delete", "Keep"],
};

test("a message box is answered by a button or by closing it, or is withdrawn", async (t) => {
  const { shell, window, page, userDataPath } = await startShell(t);
  const place = { windowId: window.id };
  const first = showMessageBox(shell, question, place);
  await page.getByRole("button", { name: "Delete" }).click();
  assert.equal(await first, 0);

  const second = showMessageBox(shell, question, place);
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Escape");
  assert.equal(await second, 1);

  const byKey = showMessageBox(shell, { ...question, defaultId: 1 }, place);
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Enter");
  assert.equal(await byKey, 1);

  const taken = new AbortController();
  const third = showMessageBox(shell, question, { ...place, signal: taken.signal });
  await page.getByRole("dialog").waitFor();
  taken.abort();
  assert.equal(await third, 1);
  await page.getByRole("dialog").waitFor({ state: "detached" });

  // Without a parent window, the box gets its own window.
  const opened = page.context().waitForEvent("page");
  const alone = showMessageBox(shell, question);
  await (await opened).getByRole("button", { name: "Delete" }).click();
  assert.equal(await alone, 0);
  assert.equal(shell.windows.length, 1);

  // It also gets its own browser if the previous one exited with its last window.
  await window.close();
  rmSync(join(userDataPath, "browser/DevToolsActivePort"));
  const last = showMessageBox(shell, question);
  const [lastPage] = (await connectToWindows(t, userDataPath)).pages();
  await lastPage!.getByRole("button", { name: "Delete" }).click();
  assert.equal(await last, 0);
});

test("files are found, named and replaced by their real paths", async (t) => {
  const { shell, window, page } = await startShell(t);
  const folder = temporaryFolder(t);
  mkdirSync(join(folder, "keys"));
  for (const name of ["id.pem", "notes.txt", "keys/work.pem"]) writeFileSync(join(folder, name), "");
  // So many that the last folder, and what comes first in it, are never in view together.
  for (let number = 10; number < 60; number++) {
    mkdirSync(join(folder, `group ${number}`));
    writeFileSync(join(folder, `keys/work.pem.${number}.pem`), "");
  }
  const ask = (choice: FileChoice) =>
    chooseFiles(shell, { defaultPath: folder, ...choice }, { windowId: window.id });

  const opened = ask({ kind: "open", filters: [{ name: "Keys", extensions: ["pem"] }] });
  await page.getByText("group 10").waitFor();
  await page.getByRole("listbox").press("End");
  await page.getByText("id.pem").waitFor();
  assert.equal(await page.getByText("notes.txt").count(), 0);
  await page.getByText("keys", { exact: true }).dblclick();
  await page.getByText("work.pem", { exact: true }).dblclick();
  assert.deepEqual(await opened, [join(folder, "keys/work.pem")]);

  const saved = ask({ kind: "save", defaultPath: join(folder, "notes.txt") });
  const name = page.getByPlaceholder("File name");
  await page.waitForFunction(() => document.querySelector("input")?.value === "notes.txt");
  await name.press("Enter");
  await page.getByRole("button", { name: "Replace" }).click();
  assert.deepEqual(await saved, [join(folder, "notes.txt")]);

  const cancelled = ask({ kind: "open", chooses: "folders" });
  await page.getByRole("button", { name: "Cancel" }).click();
  assert.equal(await cancelled, undefined);
});

test("the menu opens at a point and reports the choice", async (t) => {
  const { window, page } = await startShell(t);
  const choices: unknown[] = [];
  window.on("menuChosen", (choice) => choices.push(choice));
  window.setMenu([
    { id: "settings", label: "Settings", accelerator: "CmdOrCtrl+," },
    {
      label: "Help",
      submenu: [
        { id: "about", label: "About" },
        { id: "hidden", label: "No", visible: false },
      ],
    },
  ]);
  await (await window.page).popUpMenu(40, 60);
  await page.getByRole("menuitem", { name: "Help" }).click();
  const item = page.getByRole("menuitem", { name: "About" });
  assert.ok((await item.boundingBox())!.x > 40);
  assert.equal(await page.getByText("No", { exact: true }).count(), 0);
  await item.click({ modifiers: ["Shift"] });
  await page.keyboard.press("Control+.");
  await page.keyboard.press("Control+,");
  while (choices.length < 2) await once(window, "menuChosen");
  const windowId = window.id;
  assert.deepEqual(choices, [
    { itemId: "about", windowId, byAccelerator: false, ctrl: false, shift: true },
    { itemId: "settings", windowId, byAccelerator: true, ctrl: true, shift: false },
  ]);
});
