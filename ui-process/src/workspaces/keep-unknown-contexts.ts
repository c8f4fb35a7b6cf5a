import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import type { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { workspaceTemplateByIdSelector } from "./templates-selectors.ts";

/**
 * A terminal that has not come back yet, or whose shell doesn't tell, knows neither its directory nor its command:
 * the template keeps those that it has.
 */
export function keepUnknownContexts(template: WorkspaceTemplate, state: RootState): WorkspaceTemplate {
  const stored = workspaceTemplateByIdSelector(state, template.local_id ?? undefined);
  const terminals = Object.values(state.terminals.all);
  const workspaceTerminals = template.workspaceTerminals.map((entry) => {
    const terminal = terminals.find(({ workspaceTerminalId }) => workspaceTerminalId === entry.id);
    const startupSnippet = stored?.getWorkspaceTerminal(entry.id)?.startupSnippet;
    return terminal && startupSnippet && isUnknown(terminal) ? entry.clone({ startupSnippet }) : entry;
  });
  return template.clone({ workspaceTerminals });
}

function isUnknown(terminal: TerminalRecord): boolean {
  const { startupContextRestorationState, connectionEstablished, cwd, activeCommand } = terminal;
  if (startupContextRestorationState === "restoring" || !connectionEstablished) return true;
  if (!cwd && !activeCommand) return true;
  // The command that brings the session back is still the one that the template has.
  return activeCommand?.isRestorationCommand === true && activeCommand.exitCode === undefined;
}
