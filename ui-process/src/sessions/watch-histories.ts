import { call, fork, put, select, take, takeEvery } from "typed-redux-saga";
import {
  deactivateHistory,
  prepareSessionLogsUpload,
  pushHistory,
  startSessionLogWriting,
} from "#shared/actions/entities.ts";
import { attemptRequest, callRequest, type Workflow } from "#shared/actions/requests.ts";
import {
  closeTerminal,
  decreaseTerminalFontSize,
  increaseTerminalFontSize,
  openTerminalSearch,
  resetTerminalFontSizeToDefault,
  setTerminalColorscheme,
  setTerminalFontName,
  setTerminalFontSize,
} from "#shared/actions/terminal.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { withoutSecrets } from "#shared/connecting/without-secrets.ts";
import { logger } from "#shared/logger/logger.ts";
import { History } from "#shared/records/history.ts";
import { isAuthorizedSelector, setAuthorized } from "#shared/state/authorized.ts";
import { syncHistory } from "#shared/state/history.ts";
import { sessionLogSignals } from "../services/session-log-signals.ts";
import {
  handleOpenTerminalSearch,
  handleResetTerminalFontSize,
  handleSetTerminalColorscheme,
  handleSetTerminalFontName,
  handleSetTerminalFontSize,
  stepTerminalFontSize,
} from "../terminal/terminal-look.ts";
import { finishSessionLogWriting, preCreateHistory } from "./connection-actions.ts";
import { recordingNotice } from "./recording-notice.ts";
import type { WindowSingletons } from "./window-singletons.ts";

/** These are not sessions of this user, or have no end of their own. */
const unrecordedProtocols = new Set<string | null>(["stream", "session-log"]);

/** Gives each of the window's sessions a history entry, and handles menu commands for its terminals. */
export function* watchHistories({ mediatorPool }: WindowSingletons): Workflow {
  const histories: Histories = new Map();

  yield* takeEvery(preCreateHistory, preCreateHistoryImpl, histories, mediatorPool);
  yield* takeEvery(closeTerminal, tryDeactivateHistoryImpl, histories);
  yield* takeEvery(finishSessionLogWriting, finishSessionLogWritingImpl, histories, mediatorPool);

  yield* takeEvery(increaseTerminalFontSize, ({ payload }) => stepTerminalFontSize(payload, 1));
  yield* takeEvery(decreaseTerminalFontSize, ({ payload }) => stepTerminalFontSize(payload, -1));
  yield* takeEvery(resetTerminalFontSizeToDefault, handleResetTerminalFontSize);
  yield* takeEvery(setTerminalFontSize, handleSetTerminalFontSize);
  yield* takeEvery(setTerminalFontName, handleSetTerminalFontName);
  yield* takeEvery(setTerminalColorscheme, handleSetTerminalColorscheme);
  yield* takeEvery(openTerminalSearch, handleOpenTerminalSearch);
}

/** A terminal's entry in the history. */
interface Entry {
  /** Known once the background has stored the entry. */
  localId: Promise<number | undefined>;
  /** The name of its log. */
  log: string | undefined;
  /** Resolves when its sessions have ended and are on disk. By then the window may have let go of the terminal. */
  sessionsOver: Promise<void> | undefined;
}

type Histories = Map<string, Entry>;

function* preCreateHistoryImpl(
  histories: Histories,
  mediatorPool: WindowSingletons["mediatorPool"],
  { payload }: ReturnType<typeof preCreateHistory>,
): Workflow {
  const { connection, terminalId, errorMessage } = payload;
  if (errorMessage || unrecordedProtocols.has(connection.protocol))
    return decideSessionLog(connection, false);
  const { sessionLogData } = connection;
  const log = sessionLogData?.name;
  const sessionsOver = mediatorPool.find(terminalId)?.untilSessionsAreOver();
  const known = histories.get(terminalId);
  if (known && known.log === log) {
    known.sessionsOver = sessionsOver;
    return yield* continueHistory(known, connection);
  }
  // The host has moved to another vault, or logs were turned on or off.
  if (known) yield* fork(endHistory, known);

  const { promise, resolve } = Promise.withResolvers<number | undefined>();
  histories.set(terminalId, { localId: promise, log, sessionsOver });
  let localId: number | undefined;
  try {
    const history = withoutSecrets(History.createFromConnection(connection, new Date()));
    // A terminal can open before the records are loaded.
    while (!(yield* select(isAuthorizedSelector))) yield* take(setAuthorized.type);
    // The entry is the only place that keeps the log's key.
    localId = yield* callRequest(pushHistory, { ...history, password: "", session_log_data: sessionLogData });
  } catch (error) {
    // The session goes on without its entry.
    logger.exception("A connection could not be put into the history", error);
    histories.delete(terminalId);
  } finally {
    resolve(localId);
    decideSessionLog(connection, localId !== undefined);
  }
}

/** A reconnect goes on in the entry's log. */
function* continueHistory(entry: Entry, connection: Connection): Workflow {
  const localId = yield* call(() => entry.localId);
  const isRecorded = localId !== undefined && entry.log !== undefined;
  decideSessionLog(connection, isRecorded);
  if (isRecorded) yield* attemptRequest(startSessionLogWriting, [localId]);
}

function decideSessionLog({ id, sessionLogData }: Connection, isRecorded: boolean): void {
  sessionLogSignals.settle(id, isRecorded && sessionLogData ? "keep" : "discard");
}

function* tryDeactivateHistoryImpl(
  histories: Histories,
  { payload: terminalId }: ReturnType<typeof closeTerminal>,
): Workflow {
  const entry = histories.get(terminalId);
  histories.delete(terminalId);
  if (entry) yield* endHistory(entry);
}

/** A failure here is harmless: the background process closes leftover entries when the window is gone. */
function* endHistory(entry: Entry): Workflow {
  const localId = yield* call(() => entry.localId);
  if (localId === undefined) return;
  try {
    yield* callRequest(deactivateHistory, { localIds: [localId], prepareLog: false });
    if (!entry.log) return;
    // The last bytes may still be on their way to the disk.
    yield* call(async () => entry.sessionsOver);
    yield* callRequest(prepareSessionLogsUpload, [localId]);
    yield* put(syncHistory.request());
  } catch (error) {
    logger.info("The history of a closed terminal could not be ended", { error: String(error) });
  }
}

function* finishSessionLogWritingImpl(
  histories: Histories,
  mediatorPool: WindowSingletons["mediatorPool"],
  { payload: { terminalId, failure } }: ReturnType<typeof finishSessionLogWriting>,
): Workflow {
  if (failure) yield* put(recordingNotice(yield* select(), terminalId, failure));
  const localId = yield* call(async () => histories.get(terminalId)?.localId);
  // With a shell open, the terminal has reconnected and writes to the same log again.
  if (localId === undefined || mediatorPool.find(terminalId)?.isShellReady) return;
  yield* attemptRequest(prepareSessionLogsUpload, [localId]);
}
