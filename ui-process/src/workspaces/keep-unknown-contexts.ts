import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { StartupSnippetResolver } from "#shared/workspaces/startup-snippet-resolver.ts";
import type { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import type { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { workspaceTemplateByIdSelector } from "./templates-selectors.ts";

/**
 * A terminal that is not restored yet, or whose shell reports nothing, knows neither its directory nor its command.
 * The template then keeps its existing values.
 */
export function keepUnknownContexts(template: WorkspaceTemplate, state: RootState): WorkspaceTemplate {
  const stored = workspaceTemplateByIdSelector(state, template.local_id ?? undefined);
  const terminals = Object.values(state.terminals.all);
  const workspaceTerminals = template.workspaceTerminals.map((entry) => {
    const terminal = terminals.find(({ workspaceTerminalId }) => workspaceTerminalId === entry.id);
    const storedEntry = stored?.getWorkspaceTerminal(entry.id);
    const startupSnippet = storedEntry?.startupSnippet;
    return terminal && startupSnippet && isUnknown(terminal, storedEntry)
      ? entry.clone({ startupSnippet })
      : entry;
  });
  return template.clone({ workspaceTerminals });
}

function isUnknown(terminal: TerminalRecord, stored: WorkspaceTerminal): boolean {
  const { startupContextRestorationState, connectionEstablished, cwd, activeCommand } = terminal;
  if (startupContextRestorationState === "restoring" || !connectionEstablished) return true;
  if (!cwd && !activeCommand) return true;
  // A reconnected terminal only goes back to the directory, and the user has run nothing there yet.
  const ownCommands = [
    lastLineOfIntegration,
    new StartupSnippetResolver(stored).generateDirectoryChangeScript(),
  ];
  if (ownCommands.includes(activeCommand?.command ?? "")) return true;
  // The command that restores the session is still the template's.
  return activeCommand?.isRestorationCommand === true && activeCommand.exitCode === undefined;
}
