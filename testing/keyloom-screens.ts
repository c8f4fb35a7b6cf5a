import type { Locator, Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { closeTab } from "#shared/state/navigation.ts";
import { openHosts } from "./connection-flow.ts";
import { dispatchAll } from "./forms.ts";
import type { Sshd } from "./sshd.ts";
import { untilConnected } from "./terminal-tabs.ts";

/** The screen of a Keyloom dialog that has this title. */
export const keyloomScreen = (page: Page, title: string): Locator =>
  page.getByRole("dialog", { name: title, exact: true });

export const press = (within: Locator | Page, name: string) =>
  within.getByRole("button", { name, exact: true }).click();

/** Types into the one field of a screen, and presses Enter. */
export async function submit(screen: Locator, placeholder: string, text: string): Promise<void> {
  await screen.getByPlaceholder(placeholder, { exact: true }).fill(text);
  await screen.getByPlaceholder(placeholder, { exact: true }).press("Enter");
}

/** Presses the button that a device's row shows under the pointer. */
export async function pressInRow(within: Locator | Page, status: string, name: string): Promise<void> {
  const row = within.getByRole("list", { name: "Devices" }).getByRole("listitem").filter({ hasText: status });
  await row.hover();
  await press(row, name);
}

/** Presses a button that opens a website with this heading, closes the website again, and gives its address. */
export async function followToWebsite(button: Locator, heading: string): Promise<string> {
  const [website] = await Promise.all([button.page().context().waitForEvent("page"), button.click()]);
  await website.getByRole("heading", { name: heading, exact: true }).waitFor();
  const address = website.url();
  await website.close();
  return address;
}

/** Closes the one terminal that is open. */
export async function closeTerminal(page: Page): Promise<void> {
  const tabId = await page.evaluate(() => storeForUi.store.getState().navigation.localPath);
  await dispatchAll(page, [closeTab(tabId)]);
  await page.waitForFunction(() => Object.keys(storeForUi.store.getState().terminals.all).length === 0);
}

/** Opens a terminal, closes it again, and gives the type of the key that the server has let in. */
export async function logInOnce(
  page: Page,
  host: HostFields,
  sshd: Sshd,
  meanwhile?: () => Promise<void>,
): Promise<string> {
  const accepted = () => sshd.log.filter((line) => line.startsWith("Accepted publickey"));
  const before = accepted().length;
  await openHosts(page, host);
  await meanwhile?.();
  await untilConnected(page);
  await sshd.logs(() => accepted().length > before);
  await closeTerminal(page);
  return /ssh2: (\S+)/.exec(accepted().at(-1)!)![1]!;
}
