import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { untilFirstScreen } from "#testing/hosts-screen.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import type {} from "./expose-dialogs.ts";

declare global {
  var closeFading: DialogProps["closeDialog"];
}

const preload = new URL("../../../../testing/background-requests.preload.ts", import.meta.url);
const cancelled = { error: "UserCancelDialogueError" };

/** The program with as many windows as are needed, the first with the id 3. */
async function startWindows(t: TestContext, count: number) {
  const program = await startProgram(t, { env: { NODE_OPTIONS: `--import=${preload}` } });
  const pages = [await program.window(3)];
  await pages[0]!.waitForFunction(() => storeForUi.store.getState().authorized);
  while (pages.length < count) {
    await program.startAgain(["--new-window"]);
    pages.push(await program.window(3 + pages.length));
  }
  for (const page of pages) await untilFirstScreen(page);
  return { program, pages };
}

const openDialogs = (page: Page) => page.evaluate(() => storeForUi.store.getState().dialogs);
const openLink = { name: "Open link" };

test("the background process shows a dialog in one window, and gets exactly one answer however it ends", async (t) => {
  const { program, pages } = await startWindows(t, 3);
  const [first, second, third] = pages as [Page, Page, Page];
  const ask = (dialog: string, props: object, target = 4, options = {}) =>
    requestInPage(first, "TEST_ASK_USER", { dialog, target, props, options });

  const answer = ask("ConfirmOpenLink", { url: "https://one.example/" });
  await second.getByText("one.example", { exact: true }).waitFor();
  await first.evaluate(() => {
    const payload = { name: "ConfirmOpenLink", props: { url: "https://two.example/" } };
    storeForUi.store.dispatch({ type: "UPDATE_DIALOGS_BY_NAME_PROPS", payload });
  });
  await second.getByText("two.example", { exact: true }).waitFor();
  assert.equal((await first.getByRole("dialog").count()) + (await third.getByRole("dialog").count()), 0);
  await second.getByRole("button", openLink).click();
  assert.deepEqual(await answer, { result: true });

  const dismissed = ask("ConfirmOpenLink", { url: "https://one.example/" });
  await second.getByRole("dialog", { name: "Open this link in your browser?" }).waitFor();
  await second.mouse.click(5, 400);
  assert.deepEqual(await dismissed, cancelled);
  // A dialog that cannot be rendered, an unregistered name, and a window that does not exist.
  assert.deepEqual(await ask("ConfirmOpenLink", { url: { no: "text" } }), cancelled);
  assert.deepEqual(await ask("NoSuchDialog", {}), cancelled);
  await program.says(/The dialog "NoSuchDialog" cannot be shown/);
  assert.deepEqual(await ask("ConfirmOpenLink", {}, 99), cancelled);

  const closed = ask("ConfirmOpenLink", { url: "https://one.example/" });
  await second.getByRole("button", openLink).waitFor();
  await second.close();
  assert.deepEqual(await closed, cancelled);
  for (const page of [first, third]) {
    await page.waitForFunction(() => storeForUi.store.getState().dialogs.length === 0);
  }
  // A new page starts with what the main process holds.
  await third.reload();
  await third.waitForSelector("#root > *");
  assert.deepEqual(await openDialogs(third), []);
});

test("a dialog for all windows, answered in two at once, has one answer and leaves no copy", async (t) => {
  const { pages } = await startWindows(t, 2);
  const [first, second] = pages as [Page, Page];
  const props = { url: "https://one.example/" };
  const answer = requestInPage(first, "TEST_ASK_USER", {
    dialog: "ConfirmOpenLink",
    target: "all-windows",
    props,
  });
  const shown = await Promise.all(pages.map((page) => page.getByRole("button", openLink).elementHandle()));
  // The first answer may take the other button away, for which an aimed click would wait.
  await Promise.all(shown.map((button) => button!.evaluate((button: HTMLElement) => button.click())));
  const buttons = pages.map((page) => page.getByRole("button", openLink));
  assert.deepEqual(await answer, { result: true });
  for (const page of pages) {
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await page.waitForFunction(() => storeForUi.store.getState().dialogs.length === 0);
  }

  // A dialog that fades out slowly and never reports that it has closed: the first answer still wins.
  for (const page of pages) {
    await page.evaluate(() => {
      const Fading = ({ closeDialog }: DialogProps) => {
        globalThis.closeFading = closeDialog;
        return "Fading";
      };
      dialogsForUi.registry.Fading = { animated: true, load: async () => Fading };
    });
  }
  const slow = requestInPage(first, "TEST_ASK_USER", { dialog: "Fading", target: "all-windows" });
  for (const page of pages) await page.getByText("Fading").waitFor();
  await second.evaluate(() => closeFading("by the second window"));
  assert.deepEqual(await slow, { result: "by the second window" });
  await first.getByText("Fading").waitFor({ state: "detached" });

  // Closed by the program.
  const closed = requestInPage(first, "SHOW_DIALOG", { dialog: "ConfirmOpenLink", target: 3, props });
  await buttons[0]!.waitFor();
  await second.evaluate(() => {
    storeForUi.store.dispatch({ type: "CLOSE_ALL_DIALOGS_BY_NAME", payload: "ConfirmOpenLink" });
  });
  assert.deepEqual(await closed, { result: undefined });

  // A dialog that the window asked for itself ends with its page; one that others asked for is shown by the next
  // page.
  const own = requestInPage(second, "SHOW_DIALOG", { dialog: "ConfirmOpenLink", target: 3, props }).catch(
    () => "page gone",
  );
  await buttons[0]!.waitFor();
  await second.reload();
  await buttons[0]!.waitFor({ state: "detached" });
  assert.equal(await own, "page gone");
  const kept = requestInPage(first, "SHOW_DIALOG", { dialog: "ConfirmOpenLink", target: 4, props });
  await buttons[1]!.waitFor();
  await second.reload();
  await buttons[1]!.click();
  assert.deepEqual(await kept, { result: true });
});

test("only the topmost dialog gets the keys, and every question of a view is answered", async (t) => {
  const { pages } = await startWindows(t, 1);
  const page = pages[0]!;
  /** Records how a promise settles, for the test to read. */
  const ask = (name: string, title: string) =>
    page.evaluate(
      ([name, title]) => {
        const dialogs = dialogsForUi as unknown as Record<string, (props: object) => Promise<unknown>>;
        const settled = dialogs[name]!({ title, text: title, cancelButtonTitle: "No" }).then(
          (value) => `with ${typeof value === "string" ? value : "yes"}`,
          ({ name }) => name,
        );
        Object.assign(globalThis, { [title]: settled });
      },
      [name, title] as const,
    );
  const ending = (title: string) =>
    page.evaluate((title) => (globalThis as unknown as Record<string, Promise<string>>)[title], title);

  await ask("promisifiedInputDialog", "Name");
  await page.getByRole("textbox", { name: "Name", exact: true }).fill("a");
  await ask("requestConfirmDialog", "Sure");
  await ask("requestConfirmDialog", "Really");
  await page.getByText("Really").first().waitFor();
  await page.keyboard.type("b");
  await page.keyboard.press("Control+P");
  await page.keyboard.press("Escape");
  assert.equal(await ending("Really"), "UserCancelDialogueError");
  assert.equal(await page.getByRole("dialog", { includeHidden: true }).count(), 2);
  assert.equal(await page.evaluate(() => storeForUi.store.getState().navigation.localPath), "/hosts");
  await page.keyboard.press("Enter");
  assert.equal(await ending("Sure"), "with yes");
  await page.keyboard.type("c");
  await page.keyboard.press("Enter");
  assert.equal(await ending("Name"), "with ac");
  await page.waitForFunction(() => storeForUi.store.getState().dialogs.length === 0);

  // A dialog that cannot be rendered, and one that was aborted before it opened.
  const others = await page.evaluate(async () => {
    const { requestConfirmDialog } = dialogsForUi;
    const nameOf = (promise: Promise<unknown>) => promise.then(String, ({ name }) => name);
    const signal = AbortSignal.abort();
    const later = new AbortController();
    const open = requestConfirmDialog({ title: "Open" }, undefined, later.signal);
    later.abort();
    return Promise.all([
      nameOf(requestConfirmDialog({ title: { no: "text" } as never })),
      nameOf(requestConfirmDialog({ title: "Late" }, undefined, signal)),
      nameOf(open),
    ]);
  });
  assert.deepEqual(others, Array(3).fill("UserCancelDialogueError"));
  assert.equal(await page.getByRole("dialog").count(), 0);
});
