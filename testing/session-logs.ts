import { createHash, randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import { SessionLogWriter } from "#native/libvellmar/session-log-writer.ts";
import { createSessionLogData, type SessionLogData } from "#shared/connecting/session-log-data.ts";
import { hasCode } from "#shared/failure.ts";
import { History, type HistoryFields } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import { syncHistory } from "#shared/state/history.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  setAutocompleteDisabledUntilTimestamp,
} from "#shared/state/terminal-settings.ts";
import { watchSessionLogs } from "../background-process/src/session-logs/watch-session-logs.ts";
import type { Program } from "./program.ts";
import type { Teammate } from "./team.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "./terminal-tabs.ts";

/** Generous, for an upload on a busy machine. */
const PATIENCE_MS = 120_000;

export const logsFolderOf = ({ userDataPath }: Pick<Program, "userDataPath">) =>
  join(userDataPath, "session-logs-v2");

export const filesIn = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder).sort() : []);

export const checksumOf = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("base64");

/** The files below a folder in which the word stands in clear. */
export function filesWith(word: string, folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => {
    const path = join(folder, name);
    try {
      return statSync(path).isFile() && readFileSync(path).includes(word);
    } catch (error) {
      // A running program removes files of its own.
      if (hasCode(error, "ENOENT")) return false;
      throw error;
    }
  });
}

/** Appends a recording of this output to a log. */
export async function appendRecording(folder: string, log: SessionLogData, output: Iterable<Uint8Array>) {
  const writer = new SessionLogWriter({
    path: join(folder, log.name),
    key: Buffer.from(log.secretKey, "base64"),
  });
  for (const piece of output) await writer.append(piece);
  await writer.end();
}

export const megabytes = (count: number): Uint8Array[] => Array(count).fill(randomBytes(1024 * 1024));

export async function showLogs(page: Page): Promise<void> {
  await page.evaluate(() =>
    storeForUi.store.dispatch({ type: "OPEN_TAB", payload: "/hosts", meta: { scope: "local" } }),
  );
  await page.getByRole("navigation").getByRole("button", { name: "Logs", exact: true }).click();
}

export const logRows = (page: Page): Locator =>
  page.getByRole("table", { name: "Logs" }).locator("[data-type=log]");

export const logRow = (page: Page, label: string): Locator =>
  logRows(page).filter({ has: page.getByText(label, { exact: true }) });

/** Clicks the row's date. */
export const openLog = (page: Page, label: string) => logRow(page, label).getByRole("cell").first().click();

/** Waits until the window has the entry with this label, in one of these log states if any are given. */
export async function untilEntry(page: Page, label: string, ...statuses: string[]): Promise<HistoryFields> {
  const entry = await page.waitForFunction(
    ({ label, statuses }) =>
      storeForUi.store
        .getState()
        .entities.histories.find(
          (each) => each.label === label && (statuses.length === 0 || statuses.includes(each.log_status)),
        ),
    { label, statuses },
    { timeout: PATIENCE_MS, polling: 50 },
  );
  return (await entry.jsonValue())!;
}

export const untilUploaded = (page: Page, label: string) =>
  untilEntry(page, label, "UPLOAD_COMPLETE", "LOG_SYNCHRONIZED");

/** Gives a device without windows the background's workflows for session logs. */
export function runLogWorkflows(test: Pick<TestContext, "after">, { device }: Teammate): void {
  const task = device.runner.run(watchSessionLogs, device.facade);
  test.after(() => task.cancel());
}

/** Stores the entry of a session on a device without windows, as a window would report it. */
export async function storeConnection(
  teammate: Teammate,
  label: string,
  { vault = "Personal", sessionLogData }: { vault?: string; sessionLogData?: SessionLogData } = {},
): Promise<number> {
  const { store } = teammate;
  const host = new Host({ label, address: "192.0.2.1", ssh_config: {}, ...teammate.inVault(vault) });
  await store.setHost(host);
  const history = History.createFromConnection({ host, protocol: "ssh", sessionLogData }, new Date());
  return store.historyService.setHistory(history, 3).local_id!;
}

/** Stores a finished session on a device without windows. Without `output` its file is missing. */
export async function storeSession(
  teammate: Teammate,
  label: string,
  output?: Iterable<Uint8Array>,
  { vault = "Personal", sessionLogData = createSessionLogData({ id: label }) } = {},
) {
  const { store } = teammate;
  const localId = await storeConnection(teammate, label, { vault, sessionLogData });
  const folder = join(store.historyService.sessionLogPath("any.log"), "..");
  if (output) await appendRecording(folder, sessionLogData, output);
  store.historyRepository.deactivateHistoryElement({ localIds: [localId], prepareLog: true });
  return { localId, path: join(folder, sessionLogData.name) };
}

export const entryOf = ({ state }: Pick<Teammate, "state">, label: string) =>
  state.entities.histories.find((each) => each.label === label);

/** Syncs the history of a device without windows, and waits for the upload that follows. */
export async function upload(teammate: Teammate, label: string): Promise<HistoryFields> {
  await teammate.ask(syncHistory, undefined);
  await teammate.until((state) =>
    /UPLOAD_COMPLETE|SYNCHRONIZED/.test(entryOf({ state }, label)?.log_status ?? ""),
  );
  return entryOf(teammate, label)!;
}

/** Waits until the visible terminal shows a shell's prompt and takes keys. */
export async function untilPrompt(page: Page): Promise<void> {
  await untilTerminalSays(page, /[#$]$/);
  await untilTerminalHasFocus(page);
}

/** Without autocomplete nothing is typed into a remote shell at its start, where it could mix with a test's keys. */
export async function switchAutocomplete(page: Page, state: "ENABLED" | "DISABLED"): Promise<void> {
  const action = setAutocompleteDisabledUntilTimestamp(AUTOCOMPLETE_ACTIVATION_STATE[state]);
  await page.evaluate((action) => storeForUi.store.dispatch(action), action);
  await page.waitForFunction(
    (wanted) =>
      storeForUi.store.getState().globalTerminalSettings.autocompleteDisabledUntilTimestamp === wanted,
    action.payload,
  );
}
