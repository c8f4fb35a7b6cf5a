import { call, select, take, takeEvery } from "typed-redux-saga";
import {
  deactivateHistory,
  deactivateHistoryByWindowId,
  prepareSessionLogsUpload,
  pushHistory,
} from "#shared/actions/entities.ts";
import { callRequest, type Workflow } from "#shared/actions/requests.ts";
import {
  closeTerminal,
  decreaseTerminalFontSize,
  increaseTerminalFontSize,
  openTerminalSearch,
  resetTerminalFontSizeToDefault,
  setLocalTerminalFontSettingsAsDefault,
  setTerminalColorscheme,
  setTerminalFontName,
  setTerminalFontSize,
} from "#shared/actions/terminal.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { withoutSecrets } from "#shared/connecting/without-secrets.ts";
import { logger } from "#shared/logger/logger.ts";
import { History } from "#shared/records/history.ts";
import { isAuthorizedSelector, setAuthorized } from "#shared/state/authorized.ts";
import { windowId } from "../base/window/window-identity.ts";
import { sessionLogSignals } from "../services/session-log-signals.ts";
import {
  handleOpenTerminalSearch,
  handleResetTerminalFontSize,
  handleSetLocalTerminalFontSettingsAsDefault,
  handleSetTerminalColorscheme,
  handleSetTerminalFontName,
  handleSetTerminalFontSize,
  stepTerminalFontSize,
} from "../terminal/terminal-look.ts";
import { finishSessionLogWriting, preCreateHistory } from "./connection-actions.ts";

/** These are not sessions of this user, or have no end of their own. */
const unrecordedProtocols = new Set<string | null>(["stream", "session-log"]);

/** Gives each of the window's sessions a history entry, and handles menu commands for its terminals. */
export function* watchHistories(): Workflow {
  /** By terminal: the local id of its entry, once the background has stored it. */
  const histories = new Map<string, Promise<number | undefined>>();

  yield* takeEvery(preCreateHistory, preCreateHistoryImpl, histories);
  yield* takeEvery(closeTerminal, ({ payload }) => tryDeactivateHistories(histories, [payload]));
  yield* takeEvery(finishSessionLogWriting, finishSessionLogWritingImpl, histories);
  yield* takeEvery(deactivateHistoryByWindowId, tryDeactivateHistoryByWindowIdImpl, histories);

  yield* takeEvery(increaseTerminalFontSize, ({ payload }) => stepTerminalFontSize(payload, 1));
  yield* takeEvery(decreaseTerminalFontSize, ({ payload }) => stepTerminalFontSize(payload, -1));
  yield* takeEvery(resetTerminalFontSizeToDefault, handleResetTerminalFontSize);
  yield* takeEvery(setTerminalFontSize, handleSetTerminalFontSize);
  yield* takeEvery(setTerminalFontName, handleSetTerminalFontName);
  yield* takeEvery(setTerminalColorscheme, handleSetTerminalColorscheme);
  yield* takeEvery(setLocalTerminalFontSettingsAsDefault, handleSetLocalTerminalFontSettingsAsDefault);
  yield* takeEvery(openTerminalSearch, handleOpenTerminalSearch);
}

type Histories = Map<string, Promise<number | undefined>>;

function* preCreateHistoryImpl(
  histories: Histories,
  { payload }: ReturnType<typeof preCreateHistory>,
): Workflow {
  const { connection, terminalId, errorMessage } = payload;
  if (errorMessage || unrecordedProtocols.has(connection.protocol))
    return decideSessionLog(connection, false);
  const known = histories.get(terminalId);
  if (known) return decideSessionLog(connection, (yield* call(() => known)) !== undefined);

  const { promise, resolve } = Promise.withResolvers<number | undefined>();
  histories.set(terminalId, promise);
  let localId: number | undefined;
  try {
    const history = History.createFromConnection(connection, new Date());
    // A terminal can open before the records are loaded.
    while (!(yield* select(isAuthorizedSelector))) yield* take(setAuthorized.type);
    localId = yield* callRequest(pushHistory, { ...withoutSecrets(history), password: "" });
  } catch (error) {
    // The session goes on without its entry.
    logger.exception("A connection could not be put into the history", error);
    histories.delete(terminalId);
  } finally {
    resolve(localId);
    decideSessionLog(connection, localId !== undefined);
  }
}

function decideSessionLog({ id, sessionLogData }: Connection, isRecorded: boolean): void {
  sessionLogSignals.settle(id, isRecorded && sessionLogData ? "keep" : "discard");
}

/** A failure here is harmless: the background process closes leftover entries when the window is gone. */
function* tryDeactivateHistories(histories: Histories, terminalIds: readonly string[]): Workflow<number[]> {
  const pending = terminalIds.flatMap((id) => histories.get(id) ?? []);
  for (const id of terminalIds) histories.delete(id);
  const ids = yield* call(() => Promise.all(pending));
  const localIds = ids.filter((id) => id !== undefined);
  try {
    if (localIds.length > 0) yield* callRequest(deactivateHistory, { localIds, prepareLog: true });
  } catch (error) {
    logger.info("The history of a closed terminal could not be ended", { error: String(error) });
  }
  return localIds;
}

function* tryDeactivateHistoryByWindowIdImpl(
  histories: Histories,
  { payload }: ReturnType<typeof deactivateHistoryByWindowId>,
): Workflow {
  if (payload !== windowId()) return;
  const localIds = yield* tryDeactivateHistories(histories, [...histories.keys()]);
  yield* tryPrepareUpload(localIds);
}

function* finishSessionLogWritingImpl(
  histories: Histories,
  { payload: terminalId }: ReturnType<typeof finishSessionLogWriting>,
): Workflow {
  const localId = yield* call(async () => histories.get(terminalId));
  if (localId !== undefined) yield* tryPrepareUpload([localId]);
}

function* tryPrepareUpload(localIds: number[]): Workflow {
  if (localIds.length === 0) return;
  try {
    yield* callRequest(prepareSessionLogsUpload, localIds);
  } catch (error) {
    logger.info("Session logs could not be prepared for their upload", { error: String(error) });
  }
}
