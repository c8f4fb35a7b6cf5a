import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type {
  openTerminalSearch,
  setTerminalColorscheme,
  setTerminalFontName,
  setTerminalFontSize,
} from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { setSidepanelTab, toggleSidepanel } from "#shared/state/sidepanel.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import {
  colorSchemeSelector,
  getActiveTerminal,
  terminalFontSizeSelector,
} from "#shared/state/terminals-selectors.ts";
import { maxFontSize, minFontSize } from "#shared/terminal/defaults.ts";
import { windowId } from "../base/window/window-identity.ts";

/** Changes the terminal that the user works in, if that is one of this window. */
function* changeActiveTerminal(
  ofWindowId: number,
  getChanges: (state: RootState, terminal: TerminalRecord) => Partial<TerminalRecord>,
): Workflow {
  if (ofWindowId !== windowId()) return;
  const state: RootState = yield* select();
  const terminal = getActiveTerminal(state, ofWindowId);
  if (terminal) yield* put(updateTerminal({ id: terminal.id, changes: getChanges(state, terminal) }));
}

const withinLimits = (fontSize: number) => Math.min(maxFontSize, Math.max(minFontSize, fontSize));

export const stepTerminalFontSize = (ofWindowId: number, step: number) =>
  changeActiveTerminal(ofWindowId, (state, { id }) => ({
    zoom: withinLimits(terminalFontSizeSelector(state, id) + step),
  }));

export const handleResetTerminalFontSize = ({ payload }: { payload: number }) =>
  changeActiveTerminal(payload, () => ({ zoom: null }));

export const handleSetTerminalFontSize = ({ payload }: ReturnType<typeof setTerminalFontSize>) =>
  changeActiveTerminal(payload.windowId, () => ({ zoom: withinLimits(payload.fontSize) }));

export const handleSetTerminalFontName = ({ payload }: ReturnType<typeof setTerminalFontName>) =>
  changeActiveTerminal(payload.windowId, () => ({ localFontFamily: payload.fontName }));

export const handleSetTerminalColorscheme = ({ payload }: ReturnType<typeof setTerminalColorscheme>) =>
  changeActiveTerminal(payload.windowId, (state) => ({
    colorScheme: colorSchemeSelector(state, payload.schemeName),
  }));

const openedFromBySource: Record<string, string> = {
  Shortcut: "Shortcut",
  SystemMenu: "Menu Bar Item",
};

/** The search is a screen of the side panel, which opens for it. */
export function* handleOpenTerminalSearch({ payload }: ReturnType<typeof openTerminalSearch>): Workflow {
  const { windowId: ofWindowId, source } = payload;
  if (ofWindowId !== windowId()) return;
  const state: RootState = yield* select();
  if (!getActiveTerminal(state, ofWindowId)) return;
  const { sidepanel } = state;
  const screen = sidepanel.windows[ofWindowId]?.screen ?? sidepanel.screen;
  if (screen !== "productivity") {
    yield* put(setSidepanelTab({ screen: "productivity", windowId: ofWindowId }));
  }
  if (!sidepanel.visible && source !== "Terminal Side Bar") {
    yield* put(toggleSidepanel({ windowId: ofWindowId, openedFrom: openedFromBySource[source] ?? "" }));
  }
}
