import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { requestInPage } from "./request-in-page.ts";

/** Where a connection asks the user. */
export const connectionFlow = (page: Page) =>
  page.getByRole("region", { name: "Connection" }).filter({ visible: true });

/** Waits for a question, and answers it by keyboard. */
export async function answer(page: Page, question: string | RegExp, text = ""): Promise<void> {
  await connectionFlow(page).getByText(question).first().waitFor();
  // The page stands still before it takes an answer.
  await page.waitForTimeout(100);
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

/** Gives up a connection that waits for the password, and begins it anew. */
export async function startOverAtPassword(page: Page): Promise<void> {
  await connectionFlow(page).getByLabel("Password:").waitFor();
  await connectionFlow(page).getByRole("button", { name: "Show logs" }).click();
  await connectionFlow(page).getByRole("button", { name: "Start over" }).click();
}

/** Saves a record as a form does, and gives it as it was stored. */
export async function saveRecord<Record>(page: Page, name: string, payload: unknown): Promise<Record> {
  const outcome = await requestInPage(page, name, JSON.parse(JSON.stringify(payload)));
  if (!("result" in outcome)) throw new Error(`${name} has failed: ${JSON.stringify(outcome)}`);
  return outcome.result as Record;
}

/** The stored record with the same local id, as the window has it: it comes there a moment after it is saved. */
export async function storedRecord<Record extends { local_id: number | null }>(
  page: Page,
  list: "hosts" | "sshKeys" | "identities" | "groups",
  { local_id }: Record,
): Promise<Record> {
  const found = await page.waitForFunction(
    ({ list, local_id }) =>
      (storeForUi.store.getState().entities[list] as { local_id: number | null }[]).find(
        (record) => record.local_id === local_id,
      ),
    { list, local_id },
  );
  return (await found.jsonValue()) as unknown as Record;
}

/** Opens stored hosts as the list of hosts does, each in a tab of its own. */
export async function openHosts(page: Page, ...hosts: HostFields[]): Promise<void> {
  const stored = await Promise.all(hosts.map((host) => storedRecord(page, "hosts", host)));
  const connections = stored.map((host) => ({
    connection: { protocol: "ssh", host },
    connectionOrigin: "Test",
  }));
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
    { windowId: 3, connections },
  );
}
