import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import type { CloudService } from "../cloud-service/start-cloud-service.ts";
import { type ProgramOptions, startProgram } from "./program.ts";

export const STRONG_PASSWORD = "velvet otter juggles nine anchors";

/** Steps that are fading out are still in the page, but take no input. */
const active = (page: Page, locator: Locator) => locator.and(page.locator(":not([inert] *)"));

export const button = (page: Page, name: string | RegExp) =>
  active(page, page.getByRole("button", { name, exact: true }));
export const field = (page: Page, label: string | RegExp) =>
  active(page, page.getByLabel(label, { exact: true }));
export const shows = (page: Page, text: string | RegExp) => active(page, page.getByText(text)).waitFor();

/** Types into the field, and submits once the step lets it. */
export async function enter(page: Page, label: string | RegExp, text: string): Promise<void> {
  await field(page, label).fill(text);
  await page.waitForFunction(() =>
    document.activeElement?.closest("form")?.querySelector("[type=submit]:enabled"),
  );
  await page.keyboard.press("Enter");
}

/** Starts the program on a fresh profile, and leaves the intro. */
export async function startNewcomer(
  t: TestContext,
  service?: { address: string },
  options: ProgramOptions = {},
) {
  const env = { ...(service && { BACKEND_URL: service.address }), ...options.env };
  const program = await startProgram(t, { ...options, env, newcomer: true });
  const page = await program.window(3);
  await button(page, "Get Started").press("Enter");
  await shows(page, "Welcome to Vellmar");
  return { program, page };
}

export async function enterMailedCode(page: Page, service: Pick<CloudService, "readMails">): Promise<void> {
  await shows(page, /code from the inbox/);
  await enter(page, "Verification code", service.readMails()[0]!.code!);
}

/** From the welcome flow's password screen to the first step after the account. */
export async function choosePassword(page: Page): Promise<void> {
  await enter(page, "Encryption password", STRONG_PASSWORD);
  await button(page, "I saved my encryption password").click();
  await shows(page, "Let's get personal");
}

export const untilSignedInAs = (page: Page, email: string) =>
  page.waitForFunction((email) => {
    const { user, authorized } = storeForUi.store.getState();
    return authorized && user.username === email;
  }, email);

/** Presses a provider's button, and gives the window that opens. */
export async function openProvider(page: Page, name: string): Promise<Page> {
  const opened = page.context().waitForEvent("page");
  await button(page, name).click();
  return opened;
}

export async function answerProvider(window: Page, email: string): Promise<void> {
  await window.getByLabel("Who are you?").fill(email);
  const closed = window.waitForEvent("close");
  await window.evaluate(() => document.forms[0]!.submit());
  await closed;
}
