/*
 * Describes one terminal so that it can be saved and opened again. Saving reduces a live terminal
 * to its host, protocol, custom title and startup snippet. Opening takes two steps in a fixed
 * order: transformToConnection settles the script to run, then transformToTerminal reads the
 * snippet of that connection to decide whether a context is being restored. The entry's id goes
 * along as workspaceTerminalId, which links the live terminal to its pane in the template.
 */
import { Connection, type ConnectionInit, type ConnectionProtocol } from "../connecting/connection.ts";
import {
  StartupContextSnippet,
  type StartupContextSnippetFields,
} from "../connecting/startup-context-snippet.ts";
import type { Init } from "../records/base-entity.ts";
import { getDefaultProtocol } from "../records/default-protocol.ts";
import type { HistoryFields } from "../records/history.ts";
import { Host, type HostFields } from "../records/host.ts";
import type { SnippetFields } from "../records/snippet.ts";
import { generateTitleOfTab, removeUniqueTitleCounter } from "../state/tab-titles.ts";
import { createTerminalObject, type TerminalRecord } from "../state/terminal-record.ts";
import type { ColorSchemeRecord } from "../terminal/built-in-color-schemes.ts";
import { hasControlCharacter, isTypeableCommand } from "../terminal/control-characters.ts";
import { StartupSnippetResolver } from "./startup-snippet-resolver.ts";
import { isHomeDirectory } from "./terminal-cwd.ts";

export interface WorkspaceTerminalInit {
  id?: string | null;
  label?: string | null;
  host?: Init<HostFields> | null;
  protocol?: ConnectionProtocol | null;
  startupSnippet?: Init<StartupContextSnippetFields> | null;
}

const unsupportedProtocols: (ConnectionProtocol | null)[] = ["session-log"];

/** One terminal of a workspace template: what it connects to, and where it left off. */
export class WorkspaceTerminal {
  readonly id: string;
  /** Only set for a custom title that differs from the host's name. */
  readonly label?: string;
  /** None for a local shell. */
  readonly host: Host | null;
  readonly protocol: ConnectionProtocol | null;
  readonly startupSnippet?: StartupContextSnippet;

  /**
   * An empty id counts as missing and is replaced by a random one. A given protocol wins over the
   * host's default; with neither host nor protocol it stays null, so a local shell has to be given
   * "local" explicitly to be valid.
   */
  constructor({ id, label, host, protocol, startupSnippet }: WorkspaceTerminalInit = {}) {
    this.id = id || crypto.randomUUID();
    if (label) this.label = label;
    this.host = host ? new Host(host) : null;
    this.protocol = protocol ?? (this.host ? getDefaultProtocol(this.host) : null);
    if (startupSnippet) this.startupSnippet = new StartupContextSnippet(startupSnippet);
  }

  static createFromHistory({ host, protocol }: Pick<HistoryFields, "host" | "protocol">): WorkspaceTerminal {
    return new WorkspaceTerminal({ host, protocol: protocol as ConnectionProtocol });
  }

  /**
   * The origin lets this snippet replace the host's own one when the connection is made. The
   * script is copied to startupScript because that is the field from which StartupSnippetResolver
   * builds the final script.
   */
  static createFromSnippetHost(host: HostFields, snippet: SnippetFields): WorkspaceTerminal {
    return new WorkspaceTerminal({
      host,
      protocol: "ssh",
      startupSnippet: {
        ...snippet,
        snippetOrigin: "snippetMultiExecution",
        startupScript: snippet.script,
      },
    });
  }

  static createFromTerminal(terminal: TerminalRecord): WorkspaceTerminal {
    // A local terminal's host is dropped here, so its title never matches a host name and is kept
    // as the label.
    const host = terminal.connectionProtocol === "local" ? null : new Host(terminal.host);
    // For a host called "web", the title "web (2)" loses its counter and matches, so no label is
    // saved and the title is generated anew on opening.
    const isNamedAfterHost = removeUniqueTitleCounter(terminal.title) === host?.displayLabel;
    return new WorkspaceTerminal({
      id: terminal.workspaceTerminalId,
      label: isNamedAfterHost ? null : terminal.title,
      host,
      protocol: terminal.connectionProtocol,
      startupSnippet: WorkspaceTerminal.getStartupSnippetFromTerminal(terminal),
    });
  }

  /** The command to restart: a long-running one that is still running. */
  static getStartupScriptFromTerminal({ activeCommand }: TerminalRecord): string | undefined {
    // Compared with undefined because an exit code of 0 also means that the command has ended.
    const isRunning = activeCommand?.isDurational && activeCommand.exitCode === undefined;
    return isRunning && isTypeableCommand(activeCommand.command) ? activeCommand.command : undefined;
  }

  /**
   * Returns nothing if there is neither a command to restart nor a directory other than home,
   * which leaves the entry without a startup context.
   */
  static getStartupSnippetFromTerminal(
    terminal: TerminalRecord,
  ): Init<StartupContextSnippetFields> | undefined {
    const script = WorkspaceTerminal.getStartupScriptFromTerminal(terminal);
    const { cwd, homeDirectory, connectionProtocol: protocol } = terminal;
    // A command may delete files, so it never starts in a home that is only guessed.
    const isAtHome = script ? cwd === homeDirectory : isHomeDirectory({ cwd, homeDirectory, protocol });
    const startupDirectory = isAtHome || hasControlCharacter(cwd ?? "") ? undefined : cwd;
    if (!script && !startupDirectory) return undefined;
    // For a terminal that only left a directory, both scripts are undefined; the cd command is
    // first built when the connection is made.
    return { script, startupScript: script, startupDirectory, snippetOrigin: "persistedInTemplate" };
  }

  /** Whether a template can restore the terminal, which requires a stored host. */
  static isSupportedTerminal(
    { connectionProtocol, host }: TerminalRecord,
    existingHosts: readonly Pick<HostFields, "local_id">[],
  ): boolean {
    if (unsupportedProtocols.includes(connectionProtocol)) return false;
    // Must come before the host check, since a local shell needs no stored host.
    if (connectionProtocol === "local") return true;
    // Null is ruled out first, because two hosts that both lack a local id would otherwise count
    // as the same.
    return host.local_id !== null && existingHosts.some(({ local_id }) => local_id === host.local_id);
  }

  get startupDirectory(): string | null {
    return this.startupSnippet?.startupDirectory ?? null;
  }

  get startupScript(): string | null {
    return this.startupSnippet?.startupScript ?? null;
  }

  /**
   * The overrides are spread last, so a caller can replace any of these values. The startup script
   * is applied after that, so whether the host's own snippet stands in the way is decided on the
   * final connection.
   */
  transformToConnection(templateLocalId: number | null, overrides: ConnectionInit = {}): Connection {
    const connection = new Connection({
      host: this.host,
      protocol: this.protocol,
      quick: false,
      isDetectOSEnabled: false,
      workspaceTemplateLocalId: templateLocalId,
      isWorkspaceConnection: true,
      ...overrides,
    });
    return new StartupSnippetResolver(this).applyToConnection(connection);
  }

  /**
   * Expects the connection made by transformToConnection. Each call creates a new terminal id, so
   * one entry can be opened several times, and a custom label takes precedence over a generated
   * title.
   */
  transformToTerminal(
    connection: Connection,
    { colorScheme, windowId }: { colorScheme: ColorSchemeRecord; windowId: number },
  ): TerminalRecord {
    const title = this.label ?? generateTitleOfTab(connection);
    return {
      ...createTerminalObject(crypto.randomUUID(), title, windowId, colorScheme, connection),
      isActive: false,
      ...(this.canRestoreStartupContext(connection) && { startupContextRestorationState: "restoring" }),
      workspaceTerminalId: this.id,
    };
  }

  hasStartupContext(): boolean {
    return this.startupSnippet !== undefined;
  }

  /**
   * Looks at the snippet the connection really carries. If the host's own snippet prevailed, or
   * the entry came from a snippet run on many hosts, no saved context is being restored.
   */
  canRestoreStartupContext({ startupSnippet }: Connection): boolean {
    return (
      startupSnippet instanceof StartupContextSnippet &&
      startupSnippet.snippetOrigin === "persistedInTemplate" &&
      this.hasStartupContext()
    );
  }

  /**
   * A host must have been stored, which its local id shows; without a host only a local shell can
   * be opened.
   */
  isValid(): boolean {
    return this.host ? this.host.local_id !== null : this.protocol === "local";
  }

  /** The directory as it is compared: a terminal without one starts at home. */
  normalizeCwd(): string {
    return this.startupDirectory ?? "~";
  }

  isEqualCwd(other: WorkspaceTerminal): boolean {
    return this.normalizeCwd() === other.normalizeCwd();
  }

  isEqualStartupSnippet(other: WorkspaceTerminal): boolean {
    // A snippet that only names a directory has an empty script.
    return (this.startupSnippet?.script || "") === (other.startupSnippet?.script || "");
  }

  isEqualLabel(other: WorkspaceTerminal): boolean {
    return this.label === other.label;
  }

  /**
   * Hosts are compared by local id, so a renamed host is still the same target. Entries without a
   * host compare as null and match each other.
   */
  isEqualTarget(other: WorkspaceTerminal): boolean {
    const hostOf = ({ host }: WorkspaceTerminal) => host?.local_id ?? null;
    return this.id === other.id && hostOf(this) === hostOf(other) && this.protocol === other.protocol;
  }

  /**
   * The changes win over the copied fields, and null clears one: a label of null removes the
   * custom title. The id is kept unless it is changed, and an empty one leads to a new random id.
   */
  clone(changes: WorkspaceTerminalInit = {}): WorkspaceTerminal {
    return new WorkspaceTerminal({ ...this, ...changes });
  }
}
