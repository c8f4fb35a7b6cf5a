import { put, select, takeEvery } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import { windowId } from "../base/window/window-identity.ts";
import {
  commandPaletteAnalyticsSelector,
  type PaletteMode,
  type PaletteRequest,
  requestCommandPaletteToggle,
  setCommandPaletteInstanceID,
  toggleCommandPalette,
  toggleCommandPaletteSelector,
  trackCommandPaletteSelectItem,
} from "./palette-state.ts";
import { typeAhead } from "./type-ahead.ts";

/** Opens and closes the palette of this window, and reports how it is used. */
export function* watchCommandPalette(): Workflow {
  yield* takeEvery(requestCommandPaletteToggle, ({ payload }) => handleCommandPaletteToggle(payload));
  yield* takeEvery(trackCommandPaletteSelectItem, function* ({ payload }): Workflow {
    const palette = yield* select(commandPaletteAnalyticsSelector);
    yield* put(analytics("commandPaletteItemSelected", { ...payload, ...palette }));
  });
}

function* handleCommandPaletteToggle(request: PaletteRequest): Workflow {
  const current = yield* select(toggleCommandPaletteSelector);
  const hasDialog = yield* select(hasOpenedDialogsSelector, windowId());
  const next = hasDialog ? { isOpen: false } : getNextMode(current, request);
  const opens = next.isOpen && !current.isOpen;
  if (opens) typeAhead.hold();
  if (!next.isOpen) typeAhead.release();
  yield* put(toggleCommandPalette({ ...next, userInput: request.userInput }));
  if (opens) yield* trackOpening(request);
  else if (next.isOpen && next.filter !== current.filter) yield* trackModeChange(current, request);
}

/** A toggle that names another filter than the open one changes the mode. */
function getNextMode(current: PaletteMode, { isOpen, filter }: PaletteRequest): PaletteMode {
  const willBeOpen = isOpen ?? (!current.isOpen || (filter !== undefined && filter !== current.filter));
  return willBeOpen ? { isOpen: true, filter } : { isOpen: false };
}

function* trackOpening({
  filter,
  commandPaletteOpenedVia,
  commandPaletteStateChangedVia = "Shortcut",
}: PaletteRequest): Workflow {
  const commandPaletteInstanceID = crypto.randomUUID();
  yield* put(setCommandPaletteInstanceID(commandPaletteInstanceID));
  const isClick = commandPaletteStateChangedVia === "Click";
  if (isClick && !filter && !commandPaletteOpenedVia) {
    const message = "Cannot send command palette open event without filter";
    logger.exception(message, new Error(commandPaletteStateChangedVia));
    return;
  }
  const way = isClick ? "Jump To Button" : filter ? "Jump To Shortcut" : "Shortcut";
  yield* put(
    analytics("commandPaletteOpened", {
      commandPaletteOpenedVia: commandPaletteOpenedVia ?? way,
      commandPaletteInstanceID,
    }),
  );
}

function* trackModeChange(
  before: PaletteMode,
  { filter, commandPaletteStateChangedVia = "Shortcut" }: PaletteRequest,
): Workflow {
  const palette = yield* select(commandPaletteAnalyticsSelector);
  const change = { previousFilter: before.filter, filter, commandPaletteStateChangedVia };
  yield* put(analytics("commandPaletteStateChanged", { ...change, ...palette }));
}
