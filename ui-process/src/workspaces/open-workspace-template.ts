import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { localTerminalPathSelector } from "#shared/state/local-terminal-path.ts";
import { openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateWorkspaceTabId } from "#shared/state/tab-record.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { colorSchemeSelector, getTerminal } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import { addConnectionController } from "../sessions/connection-actions.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";
import { earlyTyping } from "../terminal/early-typing.ts";
import { openWorkspaceTabWithTerminalsImpl } from "./open-workspace.ts";
import { workspaceTemplateByIdSelector } from "./templates-selectors.ts";
import type { openWorkspaceTemplate } from "./workspace-actions.ts";

export function* openWorkspaceTemplateImpl(
  { dispatch }: Pick<WindowSingletons, "dispatch">,
  { template, workspaceMode, ...options }: Parameters<typeof openWorkspaceTemplate>[0],
): Workflow {
  const { connectionOrigin, workspaceOrigin = "Workspace Template", targetTabPosition } = options;
  const state: RootState = yield* select();
  const workspaceTemplate =
    typeof template === "number" ? workspaceTemplateByIdSelector(state, template) : template;
  if (!workspaceTemplate) {
    logger.info("openWorkspaceTemplate: Workspace template was not found");
    return;
  }
  const shellPath = localTerminalPathSelector(state);
  const opened = workspaceTemplate.workspaceTerminals.map((entry) => {
    const connection = setUpConnection(
      entry.transformToConnection(workspaceTemplate.local_id, { shellPath }),
      state,
      dispatch,
    );
    const colorScheme = colorSchemeSelector(state, connection.colorScheme);
    const terminal = entry.transformToTerminal(connection, { colorScheme, windowId: windowId() });
    return { connection, terminal };
  });
  const [first] = opened;
  if (first) earlyTyping.expect(first.terminal.id);
  const newTabId = generateWorkspaceTabId();
  yield* openWorkspaceTabWithTerminalsImpl({
    workspaceTemplate,
    terminals: opened.map(({ terminal }) => terminal),
    newTabId,
    workspaceMode,
    targetTabPosition,
    workspaceOrigin,
  });
  yield* put(openTab(newTabId));
  if (first) yield* put(activateTerminal(first.terminal.id));

  const current: RootState = yield* select();
  for (const { connection, terminal } of opened) {
    // A terminal without a pane was not opened.
    if (!getTerminal(current, terminal.id)) continue;
    yield* put(addConnectionController({ id: terminal.id, connection, connectionOrigin }));
  }
}
