import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { requestInPage } from "./request-in-page.ts";

/** The element in which a connection asks the user. */
export const connectionFlow = (page: Page) =>
  page.getByRole("region", { name: "Connection" }).filter({ visible: true });

/** Waits until the connections take keys: what comes up without the user's doing does not do so at once. */
export const untilKeysCount = (page: Page) =>
  page.waitForFunction(() =>
    singletonsForUi.controllerMap.values().every(({ attempt }) => {
      const { surprisedAt } = attempt.state.get();
      return surprisedAt === undefined || performance.now() - surprisedAt > 1000;
    }),
  );

/** Waits for a question, and answers it by keyboard. */
export async function answer(page: Page, question: string | RegExp, text = ""): Promise<void> {
  await connectionFlow(page).getByText(question).first().waitFor();
  await untilKeysCount(page);
  // The question takes the keyboard a moment after it shows: its field, or the whole panel if it has none.
  await page.waitForFunction(() => {
    const flow = document.activeElement?.closest("[aria-label=Connection]");
    const fields = [...(flow?.querySelectorAll("input:enabled") ?? [])];
    return flow && (flow.querySelector("input:focus") || !fields.some((each) => each.checkVisibility()));
  });
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

/** Starts a connection over while it is waiting for the password. */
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

/** The window's copy of the stored record with the same local id. It arrives shortly after the save. */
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
