import { logger } from "#shared/logger/logger.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  getTerminal,
  selectTabByTerminalId,
  selectTerminalsByTab,
} from "#shared/state/terminals-selectors.ts";
import { mouseReport } from "#shared/terminal/control-sequences.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";
import type { TerminalMediatorPool } from "./terminal-mediator-pool.ts";

/** Matches a paste in bracketed paste mode, by which a program tells it from typed input. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the marks begin with one
const bracketedPaste = /^\x1b\[200~(.*)\x1b\[201~$/s;

/** The other terminals that get what is entered in this one at this moment. */
function broadcastTargets(
  sourceId: string,
  mediatorPool: TerminalMediatorPool,
  state: RootState,
): TerminalMediator[] {
  const tab = selectTabByTerminalId(state, sourceId);
  if (!tab || !state.terminals.splitViewBroadcastTabs.includes(tab.id)) return [];
  const record = getTerminal(state, sourceId);
  if (!record?.isActive || record.connectionProcess !== "succeeded") return [];
  return selectTerminalsByTab(state, tab).flatMap(({ id, connectionProcess }) => {
    const target = mediatorPool.find(id);
    if (id === sourceId || !target) return [];
    const isReached = connectionProcess === "succeeded" && target.multiplayerShellBridge.takesInput;
    if (!isReached) target.interruptedBroadcast.begin();
    return target.interruptedBroadcast.takes() ? [] : target;
  });
}

/** What is typed or run in one terminal of a broadcasting tab is typed into all that are connected. */
export function broadcastInput(
  { id: sourceId, terminalApi: source, onSnippetRun }: TerminalMediator,
  mediatorPool: TerminalMediatorPool,
  getState: () => RootState,
): DisposableStore {
  const broadcast = (enter: (target: TerminalMediator) => void) => {
    for (const target of broadcastTargets(sourceId, mediatorPool, getState())) {
      try {
        enter(target);
      } catch (error) {
        logger.exception("Broadcast input has not reached a terminal", error);
      }
    }
  };
  return new DisposableStore()
    .add(
      source.onTypedData.subscribe((text) => {
        const pasted = bracketedPaste.exec(text)?.[1];
        const isBackspace = text === source.backspaceCode;
        const isMouse = mouseReport.test(text);
        // Where a program on the full screen has not asked for the mouse, the emulator turns the wheel into arrow keys.
        const isWheelAsKey = !isMouse && window.event?.type === "wheel";
        broadcast(({ terminalApi }) => {
          // At a prompt, a report of the mouse would stand as text in the line.
          if (isMouse && terminalApi.terminal.modes.mouseTrackingMode === "none") return;
          // There, such a key would recall an earlier command.
          if (isWheelAsKey && terminalApi.bufferType !== "alternate") return;
          // Whether bracketed paste is on, and what Backspace sends, differs from one terminal to the next.
          if (pasted === undefined) terminalApi.type(isBackspace ? terminalApi.backspaceCode : text);
          else terminalApi.paste(pasted);
        });
      }),
    )
    .add(
      onSnippetRun.subscribe((script) =>
        broadcast((target) => target.execSnippet(script, { skipAutoFocus: true })),
      ),
    );
}
