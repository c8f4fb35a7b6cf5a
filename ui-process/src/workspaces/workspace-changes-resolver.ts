/*
 * Decides whether a change noted for a workspace is a real difference that can be saved. Two
 * tables map change types to equality tests; an instance holds the stored template and the
 * candidate, and sends each change to the table that it belongs to. The static methods look at
 * live records instead, and tell whether a workspace or terminal is in a state worth saving. The
 * instance methods don't consult them, so a positive comparison alone doesn't mean that the
 * terminal has settled.
 */
import { logger } from "#shared/logger/logger.ts";
import type { ActiveCommand, TerminalRecord } from "#shared/state/terminal-record.ts";
import type {
  TerminalChangeType,
  Workspace,
  WorkspaceChange,
  WorkspaceChangeType,
} from "#shared/state/workspace-record.ts";
import type { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import type { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";

type TerminalChange = Extract<WorkspaceChange, { workspaceTerminalId: string }>;

/**
 * The tests return true for equal values, so callers negate them. The keys also matter at run
 * time: `isTerminalChange` uses them to tell the two families of change apart.
 */
const terminalTests: Record<
  TerminalChangeType,
  (stored: WorkspaceTerminal, candidate: WorkspaceTerminal) => boolean
> = {
  terminal_directory: (stored, candidate) => stored.isEqualCwd(candidate),
  terminal_label: (stored, candidate) => stored.isEqualLabel(candidate),
  terminal_command: (stored, candidate) => stored.isEqualStartupSnippet(candidate),
};

const workspaceTests: Record<
  WorkspaceChangeType,
  (stored: WorkspaceTemplate, candidate: WorkspaceTemplate) => boolean
> = {
  terminals: (stored, candidate) => stored.areEqualTerminals(candidate),
  layout: (stored, candidate) => stored.isEqualLayout(candidate),
  // Receiver and argument are the other way round from the other rows, which matters if
  // `isEqualOrder` is not symmetrical.
  order: (stored, candidate) => candidate.isEqualOrder(stored),
  workspace_label: (stored, candidate) => stored.isEqualLabel(candidate),
  workspace_view: (stored, candidate) => stored.isEqualViewMode(candidate),
};

const isTerminalChange = (change: WorkspaceChange): change is TerminalChange =>
  Object.hasOwn(terminalTests, change.type);

/** Finds the differences between a live workspace and the template that it was saved as. */
export class WorkspaceChangesResolver {
  readonly existingTemplate: WorkspaceTemplate;
  readonly templateCandidate: WorkspaceTemplate;

  /** The candidate is the template that saving the workspace now would give. */
  constructor(existingTemplate: WorkspaceTemplate, templateCandidate: WorkspaceTemplate) {
    this.existingTemplate = existingTemplate;
    this.templateCandidate = templateCandidate;
  }

  static canSaveWorkspace(workspace: Workspace | undefined): boolean {
    return workspace?.workspaceMode === "default";
  }

  /** Until a terminal has been restored, its directory and command say nothing about what the user wants. */
  static canSaveTerminalChange(
    type: TerminalChangeType,
    terminal: TerminalRecord,
    { mediatorPool }: Pick<WindowSingletons, "mediatorPool">,
  ): boolean {
    if (type === "terminal_label") return true;
    // A terminal without a mediator gives `undefined` here, and the comparison with `true` makes
    // that count as not settled.
    const isSettled =
      terminal.startupContextRestorationState !== "restoring" &&
      mediatorPool.find(terminal.id)?.isShellIntegrationSucceeded() === true &&
      terminal.connectionEstablished;
    if (type === "terminal_directory") return isSettled;
    return isSettled && WorkspaceChangesResolver.canSaveTerminalCommand(terminal.activeCommand);
  }

  /** Only long-running commands are restarted, so only they can make a difference. */
  static canSaveTerminalCommand(command: ActiveCommand | undefined): boolean {
    if (!command) return false;
    // A restoration command with `exitCode` 0 has finished, so it is judged by `isDurational` like
    // one that the user typed.
    const isBeingRestored = command.isRestorationCommand && command.exitCode === undefined;
    return !isBeingRestored && command.isDurational;
  }

  hasSpecificChange(change: WorkspaceChange): boolean {
    // With different local ids the two are not versions of one template, so every change counts,
    // even one whose type has no test.
    if (this.existingTemplate.local_id !== this.templateCandidate.local_id) return true;
    return isTerminalChange(change)
      ? this.hasTerminalSpecificChange(change)
      : this.hasWorkspaceSpecificChange(change);
  }

  /**
   * A terminal that only one of the templates contains has nothing to be compared with, and gives
   * false.
   */
  hasTerminalSpecificChange({ type, workspaceTerminalId }: TerminalChange): boolean {
    const stored = this.existingTemplate.getWorkspaceTerminal(workspaceTerminalId);
    const candidate = this.templateCandidate.getWorkspaceTerminal(workspaceTerminalId);
    return stored !== undefined && candidate !== undefined && !terminalTests[type](stored, candidate);
  }

  hasWorkspaceSpecificChange({ type }: Pick<WorkspaceChange, "type">): boolean {
    // The cast only satisfies the compiler: a type without an entry can still arrive at run time,
    // and is then logged and treated as no change.
    const isEqual = workspaceTests[type as WorkspaceChangeType];
    if (!isEqual) {
      logger.info(`Unknown Workspace Change type: ${type}`);
      return false;
    }
    return !isEqual(this.existingTemplate, this.templateCandidate);
  }
}
