import { type RefObject, useEffect, useLayoutEffect } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import { showDialog } from "#shared/actions/dialogs.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import type { HostFields } from "#shared/records/host.ts";
import { attemptAsync } from "#shared/result.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  brightenBoldTextSelector,
  keywordsHighlightingSelector,
  optionIsMetaSelector,
  rightClickToPasteSelector,
} from "#shared/state/terminal-settings.ts";
import { activateTerminal, updateTerminal } from "#shared/state/terminals.ts";
import {
  getTerminal,
  terminalFontNameSelector,
  terminalFontSizeSelector,
} from "#shared/state/terminals-selectors.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { maxFontSize, minFontSize } from "#shared/terminal/defaults.ts";
import { openExternal } from "../base/desktop/open-external.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { windowId } from "../base/window/window-identity.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import { useTerminalSearchHandlers } from "./search/use-terminal-search-handlers.ts";
import type { TerminalApi } from "./terminal-api.ts";

export interface TerminalOptions {
  colorScheme: ColorSchemeRecord;
  /** The terminal can be seen. */
  inView: boolean;
  backspace: HostFields["backspace"];
  scrollback: number;
  bellSound: boolean;
}

/** Shows a terminal in an element, and has it follow the settings. */
export function useTerminalOptions(
  container: RefObject<HTMLElement | null>,
  terminalApi: TerminalApi,
  { colorScheme, inView, backspace, scrollback, bellSound }: TerminalOptions,
): void {
  const { id } = terminalApi;
  const fontFamily = useSelector((state: RootState) => terminalFontNameSelector(state, id));
  const fontSize = useSelector((state: RootState) => terminalFontSizeSelector(state, id));
  const rightClickToPaste = useSelector(rightClickToPasteSelector);
  const optionIsMeta = useSelector(optionIsMetaSelector);
  const brightenBoldText = useSelector(brightenBoldTextSelector);
  const keywordsHighlighting = useSelector(keywordsHighlightingSelector);

  // Set font and colours before anything is rendered, because cells are measured when the terminal opens.
  useLayoutEffect(() => terminalApi.setFontFamily(fontFamily), [terminalApi, fontFamily]);
  useLayoutEffect(() => terminalApi.setFontSize(fontSize), [terminalApi, fontSize]);
  useLayoutEffect(() => terminalApi.setScrollback(scrollback), [terminalApi, scrollback]);
  useLayoutEffect(() => terminalApi.setTheme(colorScheme), [terminalApi, colorScheme]);

  useEffect(() => terminalApi.setRightClickToPaste(rightClickToPaste), [terminalApi, rightClickToPaste]);
  useEffect(() => terminalApi.setOptionIsMeta(optionIsMeta), [terminalApi, optionIsMeta]);
  useEffect(() => terminalApi.setBrightenBoldText(brightenBoldText), [terminalApi, brightenBoldText]);
  useEffect(
    () => terminalApi.setKeywordsHighlighting(keywordsHighlighting),
    [terminalApi, keywordsHighlighting],
  );
  useEffect(() => terminalApi.setBellSoundEnabled(bellSound), [terminalApi, bellSound]);
  useEffect(() => terminalApi.setBackspaceMode(backspace), [terminalApi, backspace]);

  // A layout effect, so that the terminal has left its old place before the new one sets its font and colours: each
  // of those would resize it there.
  useLayoutEffect(() => {
    const place = container.current!;
    terminalApi.moveTo(place).catch((error) => logger.exception("A terminal could not be shown", error));
    // By the time this element unmounts, another one may already show the terminal.
    return () => terminalApi.detach(place);
  }, [terminalApi, container]);
  useEffect(() => terminalApi.setVisibility(inView), [terminalApi, inView]);
  useSelectAll(terminalApi);
  useTerminalSearchHandlers(terminalApi);
  useActivation(terminalApi);
  useZoom(terminalApi, fontSize);
  useLinkQuestion(terminalApi);
}

/** Asks before a link opens whose text the remote has chosen: it need not name the place to which the link leads. */
function useLinkQuestion(terminalApi: TerminalApi): void {
  const runner = useWorkflows();
  useEffect(() => {
    let isAsking = false;
    const ask = async (url: string) => {
      // The second click of a double click does not ask again …
      if (isAsking) return;
      isAsking = true;
      // … nor does it close the question.
      const options = { closeOnBackdropClick: false };
      const question = { dialog: "ConfirmOpenLink", target: windowId(), props: { url }, options } as const;
      const answer = await attemptAsync(() => showDialog<boolean>(runner, question));
      isAsking = false;
      if (answer.ok && answer.value) openExternal({ title: url, url });
    };
    return terminalApi.onLinkActivate.subscribe((url) => void ask(url));
  }, [terminalApi, runner]);
}

/** The window's menu selects all in whatever has the focus. */
function useSelectAll(terminalApi: TerminalApi): void {
  useEffect(() => {
    const selectAll = () => {
      if (document.activeElement === terminalApi.textareaElement) terminalApi.selectAll();
    };
    addEventListener("vellmar:selectAll", selectAll);
    return () => removeEventListener("vellmar:selectAll", selectAll);
  }, [terminalApi]);
}

/** How many activations are on their way through the main process. Until they are back, the state is behind the focus. */
let sentActivations = 0;

function* sendActivation(id: string): Workflow {
  sentActivations++;
  yield* putAccepted(activateTerminal(id));
  sentActivations--;
}

/** The terminal that has the focus is the one that searches, panels and menus work on. */
function useActivation(terminalApi: TerminalApi): void {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  useEffect(() => {
    const { id } = terminalApi;
    return terminalApi.onFocus.subscribe(() => {
      // The terminal may have got the focus by becoming active. Dispatching that again could overtake the next change.
      if (getTerminal(store.getState(), id)?.isActive && sentActivations === 0) return;
      runner.run(sendActivation, id);
    });
  }, [terminalApi, store, runner]);
}

function useZoom(terminalApi: TerminalApi, fontSize: number): void {
  const dispatch = useDispatch();
  useEffect(() => {
    const zoomTo = (size: number) => {
      const zoom = Math.min(maxFontSize, Math.max(minFontSize, size));
      dispatch(updateTerminal({ id: terminalApi.id, changes: { zoom } }));
    };
    const listeners = new DisposableStore()
      .add(terminalApi.onZoomIn.subscribe(() => zoomTo(fontSize + 1)))
      .add(terminalApi.onZoomOut.subscribe(() => zoomTo(fontSize - 1)));
    return () => listeners.dispose();
  }, [terminalApi, fontSize, dispatch]);
}
