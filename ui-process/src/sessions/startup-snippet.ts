import { call, delay, fork, join, put, race, select, take } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { POST_SNIPPET_DELAY_MS } from "#shared/connecting/constants.ts";
import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import { StartupContextSnippet } from "#shared/connecting/startup-context-snippet.ts";
import { canBeDevice } from "#shared/records/protocols.ts";
import {
  setActiveTerminalCommandStarted,
  setTerminalStartupContextRestorationState,
} from "#shared/state/terminal-shell.ts";
import { selectWorkspaceByTerminalId } from "#shared/state/terminals-selectors.ts";
import { StartupSnippetResolver } from "#shared/workspaces/startup-snippet-resolver.ts";
import { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { isKeyboardHeld } from "../terminal/keyboard-holder.ts";
import type { ConnectionController } from "./connection-controller.ts";
import { needsPrompt } from "./script-typing.ts";
import { snippetExecuted } from "./snippet-analytics.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";
import { untilLoggedIn } from "./until-logged-in.ts";

const LONGEST_COMMAND_START_MS = 10_000;

/** Terminals that have run the command with which they were opened. A reconnect does not repeat it. */
const hasRunOnce = new WeakSet<TerminalMediator>();

/** Runs the snippet of a host in its new session, or restores the directory and command of a saved workspace. */
export function* runStartupSnippet({ connection, mediator }: ConnectionController): Workflow {
  const { id } = mediator;
  const { startupSnippet } = connection;
  const settle = (state: "skipped" | "canceled" | "restored") =>
    put(setTerminalStartupContextRestorationState({ terminalId: id, state }));
  const isForContext = startupSnippet instanceof StartupContextSnippet;
  const script =
    isForContext && hasRunOnce.has(mediator)
      ? new StartupSnippetResolver(new WorkspaceTerminal({ startupSnippet })).generateDirectoryChangeScript()
      : startupSnippet?.script;
  if (!startupSnippet || !script) return void (yield* settle("skipped"));
  const session = mediator.currentConnection;
  const isRestoring = isForContext && startupSnippet.requiresShellIntegration();
  const setUp = isRestoring || needsPrompt(script) ? mediator.untilSetUp() : undefined;
  const isFree = yield* call(() =>
    canBeDevice(connection.protocol)
      ? untilLoggedIn(mediator, setUp)
      : Promise.resolve(setUp).then(() => true),
  );
  // The next session of the terminal runs the snippet itself.
  if (mediator.currentConnection !== session) return void (yield* settle("canceled"));
  if (isForContext) hasRunOnce.add(mediator);
  if (!isFree) {
    const title = `The snippet in "${connection.displayLabel}" was not run`;
    yield* put(failureNotice(title, "You had begun to type there before it."));
    return void (yield* settle("canceled"));
  }
  // Without shell integration, the command could be typed into a running program.
  if (isRestoring && !mediator.isShellIntegrationSucceeded()) return void (yield* settle("canceled"));
  const workspace = selectWorkspaceByTerminalId(yield* select(), id);
  const source = workspace?.workspaceMode === "snippet" ? "Snippets Screen" : "Startup";
  const commandStart = isRestoring ? yield* fork(awaitCommandStart, id) : undefined;
  mediator.execSnippet(script, { skipAutoFocus: workspace !== undefined || isKeyboardHeld() });
  yield* put(snippetExecuted(startupSnippet, { source, connection }));
  yield* delay(POST_SNIPPET_DELAY_MS);
  if (commandStart) yield* join(commandStart);
  yield* settle("restored");
}

/** On a busy machine the shell takes longer; the command must have started to count as a restored one. */
function* awaitCommandStart(terminalId: string): Workflow {
  const isStart = (action: Action) =>
    setActiveTerminalCommandStarted.match(action) &&
    action.payload.terminalId === terminalId &&
    // The end of the typed integration, which the shell reports as well.
    action.payload.command !== lastLineOfIntegration;
  yield* race([take(isStart), delay(LONGEST_COMMAND_START_MS)]);
}
