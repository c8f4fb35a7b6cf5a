import type { Connection } from "../connecting/connection.ts";
import { StartupContextSnippet } from "../connecting/startup-context-snippet.ts";
import { hasControlCharacter, isTypeableCommand } from "../terminal/control-characters.ts";
import { escapeWord } from "../terminal/escape-word.ts";
import type { WorkspaceTerminal } from "./workspace-terminal.ts";

/** Turns what a template keeps of a terminal into the script with which its connection starts. */
export class StartupSnippetResolver {
  readonly #terminal: WorkspaceTerminal;

  constructor(terminal: WorkspaceTerminal) {
    this.#terminal = terminal;
  }

  /** The host's own startup snippet counts too. */
  hasExistingSnippet({ startupSnippet }: Connection): boolean {
    return startupSnippet !== null;
  }

  generateDirectoryChangeScript(): string | undefined {
    const { startupDirectory, startupScript } = this.#terminal;
    if (!startupDirectory || hasControlCharacter(startupDirectory)) return undefined;
    // A blank keeps a command, for example one with a secret, out of the history only at the beginning of the line.
    const blank = startupScript?.startsWith(" ") ? " " : "";
    return `${blank}cd ${escapeWord(startupDirectory)}`;
  }

  getStartupSnippetScript(): string | undefined {
    const { startupScript } = this.#terminal;
    // A snippet is the user's own text; a saved command is what a host has reported.
    return startupScript && (this.#isSnippetRun || isTypeableCommand(startupScript))
      ? startupScript
      : undefined;
  }

  resolveStartupScript(): string | undefined {
    const scripts = [this.generateDirectoryChangeScript(), this.getStartupSnippetScript()];
    return scripts.filter(Boolean).join(" && ") || undefined;
  }

  canOverrideConnectionSnippet(connection: Connection): boolean {
    return this.#isSnippetRun || !this.hasExistingSnippet(connection);
  }

  applyToConnection(connection: Connection): Connection {
    const script = this.resolveStartupScript();
    if (!script || !this.canOverrideConnectionSnippet(connection)) return connection;
    // The bare command and directory stay beside the script, for later comparisons.
    return connection.clone({
      startupSnippetOverwrite: new StartupContextSnippet({ ...this.#terminal.startupSnippet, script }),
    });
  }

  get #isSnippetRun(): boolean {
    return this.#terminal.startupSnippet?.snippetOrigin === "snippetMultiExecution";
  }
}
