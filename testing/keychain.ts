import { appendFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import type { SshKeyFields } from "#shared/records/ssh-key.ts";
import { KEYCHAIN_TAB_ID, openTab } from "#shared/state/navigation.ts";
import { dispatchAll, panel } from "./forms.ts";
import { card } from "./lists.ts";
import { type ProgramOptions, startProgram } from "./program.ts";
import { saveHostAt, trustServer } from "./saved-host.ts";
import { ownUserName } from "./ssh-connection.ts";
import { startSshd } from "./sshd.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The program on its Keychain screen. */
export async function startOnKeychain(t: TestContext, options?: ProgramOptions) {
  const program = await startProgram(t, options);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await openKeychain(page);
  return { program, page };
}

export async function openKeychain(page: Page): Promise<void> {
  await dispatchAll(page, [openTab(KEYCHAIN_TAB_ID)]);
  await toolbarButton(page, "FIDO2").waitFor();
}

const shown = (page: Page, locator: Locator) => locator.and(page.locator(":not([inert] *)"));

/** A button, field or text of what the user sees on top. */
export const shownButton = (page: Page, name: string) =>
  shown(page, page.getByRole("button", { name, exact: true }));
export const shownField = (page: Page, label: string) =>
  shown(page, page.getByLabel(new RegExp(`^${label}\\W*$`))).and(page.locator("input, textarea"));
export const shownText = (page: Page, text: string | RegExp) => shown(page, page.getByText(text));
export const toolbarButton = (page: Page, name: string) => shownButton(page, name).first();

export async function chooseNew(page: Page, name: "Generate key" | "New Identity"): Promise<void> {
  await toolbarButton(page, "More").click();
  await page.getByRole("menuitem", { name }).click();
}

export async function chooseInCardMenu(page: Page, label: string, name: string): Promise<void> {
  await card(page, label).click({ button: "right" });
  await page.getByRole("menuitem", { name }).click();
}

export async function closePanel(page: Page): Promise<void> {
  await shownButton(page, "close-form").click();
  await panel(page).waitFor({ state: "detached" });
}

export const storedKeys = (page: Page) => page.evaluate(() => storeForUi.store.getState().entities.sshKeys);

/** Waits until a key with this label is stored. */
export async function storedKey(page: Page, label: string): Promise<SshKeyFields> {
  const found = await page.waitForFunction(
    (wanted) => storeForUi.store.getState().entities.sshKeys.find((key) => key.label === wanted),
    label,
    { timeout: 120_000 },
  );
  return (await found.jsonValue())!;
}

/** A server that the window trusts, and that lets in the keys which the test adds. */
export async function startKeyServer(t: TestContext, page: Page, config: string[] = []) {
  const file = join(temporaryFolder(t), "authorized-keys");
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${file}`, ...config]);
  await trustServer(page, sshd);
  return {
    sshd,
    authorize: (publicKey: string) => appendFileSync(file, `${publicKey}\n`),
    saveHost: (label: string, login: object) =>
      saveHostAt(page, label, sshd.port, { username: ownUserName, ...login }),
    /** Waits until the server has accepted so many logins with a key in all. */
    untilKeyLogins: (count: number) =>
      sshd.logs(() => sshd.log.filter((line) => line.startsWith("Accepted publickey")).length >= count),
  };
}

/** Keeps a picture of the window in both themes, if `VELLMAR_PICTURES` names a folder for it. */
export async function keepPicture(page: Page, name: string): Promise<void> {
  const folder = process.env.VELLMAR_PICTURES;
  if (!folder) return;
  for (const theme of ["light", "dark"]) {
    await page.evaluate((payload) => storeForUi.store.dispatch({ type: "CHANGE_THEME", payload } as never), {
      theme,
      selectedThemeValue: theme,
    });
    await page.waitForTimeout(500);
    await page.screenshot({ path: join(folder, `${name}-${theme}.png`) });
  }
}
