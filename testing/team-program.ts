import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import { type Device, settled, startDevice } from "../background-process/src/account/test-program.ts";
import { startTcpRelay, type TcpRelay } from "./tcp-relay.ts";
import type { Teammate, TeamService } from "./team.ts";

/** The real program as a further device of a teammate. `line` is its connection to the service. */
export async function startProgramOf(
  test: TestContext,
  service: TeamService,
  teammate: Teammate,
): Promise<Device & { line: TcpRelay }> {
  const line = await startTcpRelay(test, Number(new URL(service.address).port));
  const device = await startDevice(test, { address: `http://127.0.0.1:${line.port}` });
  await settled(device);
  await device.ask("LOGIN", teammate.login);
  await device.page.waitForFunction(() => storeForUi.store.getState().vault.items.length > 0);
  return { ...device, line };
}

const grantDialog = (page: Page): Locator => page.getByRole("dialog", { name: "Grant vault access" });

/** Sends away the dialog that opens by itself for an owner when a member waits. */
export async function putOffGrant(page: Page): Promise<void> {
  await grantDialog(page).getByRole("button", { name: "Do it later" }).click();
  await grantDialog(page).waitFor({ state: "detached" });
}

/** A dialog of several screens, of which those that are fading out do not count. */
export function wizard(page: Page, name: string) {
  const dialog = page.getByRole("dialog", { name, exact: true });
  const active = page.locator(":not([inert] *)");
  const button = (name: string | RegExp, options?: { disabled: boolean }) =>
    dialog.getByRole("button", { name, exact: true, ...options }).and(active);
  return {
    dialog,
    button,
    press: (name: string | RegExp) => button(name).click(),
    shows: (text: string | RegExp) => dialog.getByText(text).and(active).waitFor(),
    untilClosed: () => dialog.waitFor({ state: "detached" }),
  };
}
