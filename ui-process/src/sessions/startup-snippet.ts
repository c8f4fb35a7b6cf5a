import { all, call, delay, put, race, select, spawn, take } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { POST_SNIPPET_DELAY_MS } from "#shared/connecting/constants.ts";
import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import { StartupContextSnippet } from "#shared/connecting/startup-context-snippet.ts";
import {
  setActiveTerminalCommandStarted,
  setTerminalStartupContextRestorationState,
} from "#shared/state/terminal-shell.ts";
import { selectWorkspaceByTerminalId } from "#shared/state/terminals-selectors.ts";
import { StartupSnippetResolver } from "#shared/workspaces/startup-snippet-resolver.ts";
import { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { countLinesBelowCursor } from "../terminal/addons/read-buffer.ts";
import { isKeyboardHeld } from "../terminal/keyboard-holder.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";
import type { ConnectionController } from "./connection-controller.ts";
import { snippetExecuted } from "./snippet-analytics.ts";
import { getClearLineSequence } from "./terminal-input.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

const LONGEST_COMMAND_START_MS = 10_000;
/** `tmux` has drawn its screen by then, and nobody reacts to a prompt sooner. */
const REDRAW_MS = 200;
/** A number is no command. It chooses from the menu that some firewalls show in place of a shell. */
const menuChoice = /^\d+(?:\n|$)/;

/** Terminals that have run the command with which they were opened. A reconnect does not repeat it. */
const hasRunOnce = new WeakSet<TerminalMediator>();

/**
 * Runs the snippet of a host at the first prompt of its new session, or restores the directory and command of a saved
 * workspace. Ends as soon as that is entered.
 */
export function* runStartupSnippet({ connection, mediator }: ConnectionController): Workflow {
  const { id, currentConnection: session } = mediator;
  const { startupSnippet } = connection;
  const settle = (state: "skipped" | "canceled") =>
    put(setTerminalStartupContextRestorationState({ terminalId: id, state }));
  const isForContext = startupSnippet instanceof StartupContextSnippet;
  const script =
    isForContext && hasRunOnce.has(mediator)
      ? new StartupSnippetResolver(new WorkspaceTerminal({ startupSnippet })).generateDirectoryChangeScript()
      : startupSnippet?.script;
  if (!startupSnippet || !script) return void (yield* settle("skipped"));
  const isRestoring = isForContext && startupSnippet.requiresShellIntegration();
  if (isRestoring) {
    yield* call(() => mediator.untilSetUp());
    if (!mediator.isShellIntegrationSucceeded()) return void (yield* settle("canceled"));
  }
  const { prompt, terminalApi, multiplayerShellBridge } = mediator;
  let isRefused = false;
  // The first prompt may get what the user has typed before it. A menu shows no prompt, but reads what has come before it.
  if (!menuChoice.test(script)) {
    do {
      yield* call(() => prompt.untilFree());
      isRefused = yield* showsEditor(terminalApi);
    } while (!isRefused && !prompt.isFree);
  }
  // The next session of the terminal runs the snippet itself.
  if (mediator.currentConnection !== session) return;
  if (isForContext) hasRunOnce.add(mediator);
  if (isRefused) {
    // What the user has typed for the shell must not get into the editor either.
    mediator.heldTyping.drop();
    yield* put(failureNotice("The snippet was not run", `No empty prompt: ${connection.displayLabel}`));
    return void (yield* settle("skipped"));
  }
  const workspace = selectWorkspaceByTerminalId(yield* select(), id);
  const source = workspace?.workspaceMode === "snippet" ? "Snippets Screen" : "Startup";
  yield* spawn(settleOnceRestored, id, isRestoring);
  // The shell of `tmux` also keeps a line that the user had begun, such as "rm -r".
  if (terminalApi.bufferType === "alternate")
    multiplayerShellBridge.processTerminalData(getClearLineSequence(session));
  mediator.execSnippet(script, { skipAutoFocus: workspace !== undefined || isKeyboardHeld() });
  yield* put(snippetExecuted(startupSnippet, { source, connection }));
}

/** An editor looks like a prompt, too. `tmux` may have kept one from an earlier session, and takes a moment to draw it. */
function* showsEditor({ bufferType, terminal }: TerminalApi): Workflow<boolean> {
  if (bufferType === "normal") return false;
  yield* delay(REDRAW_MS);
  // One line is that of `tmux`.
  return countLinesBelowCursor(terminal) > 1;
}

/** On a busy machine the shell takes longer; the command must have started to count as a restored one. */
function* settleOnceRestored(terminalId: string, isRestoring: boolean): Workflow {
  const isStart = (action: Action) =>
    setActiveTerminalCommandStarted.match(action) &&
    action.payload.terminalId === terminalId &&
    // The end of the typed integration, which the shell reports as well.
    action.payload.command !== lastLineOfIntegration;
  const limit = delay(LONGEST_COMMAND_START_MS);
  yield* all([delay(POST_SNIPPET_DELAY_MS), ...(isRestoring ? [race([take(isStart), limit])] : [])]);
  yield* put(setTerminalStartupContextRestorationState({ terminalId, state: "restored" }));
}
