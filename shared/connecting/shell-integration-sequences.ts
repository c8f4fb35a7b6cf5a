import { hasControlCharacter } from "../terminal/control-characters.ts";

/** The number of the operating-system-command sequences by which a shell reports what it does. */
export const VellmarShellIntegrationIdentifier = 4545;

export type ShellIntegrationAction =
  | { type: "setCwd"; cwd: string }
  | { type: "shellPromptBegins" }
  | { type: "shellPromptEnds" }
  | { type: "commandStarted"; command: string }
  | { type: "commandExited"; exitCode: string };

/** Parses one sequence. Returns nothing if it is not one of ours, or is malformed. */
export function parseShellIntegrationSequence(payload: string): ShellIntegrationAction | null {
  if (payload === "ShellPromptBegins") return { type: "shellPromptBegins" };
  if (payload === "ShellPromptEnds") return { type: "shellPromptEnds" };
  const [, name, argument] = /^(SetCwd|CommandStarted|CommandExited);(\S+)$/.exec(payload) ?? [];
  if (!name || !argument) return null;
  if (name === "CommandExited") return { type: "commandExited", exitCode: argument };
  const text = decodeArgument(argument);
  if (text === null) return null;
  if (name === "CommandStarted") return { type: "commandStarted", command: text };
  // A directory is typed again when a workspace opens, and any printed text can claim to be one.
  return hasControlCharacter(text) ? null : { type: "setCwd", cwd: text };
}

function decodeArgument(argument: string): string | null {
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(argument), (character) => character.charCodeAt(0)));
  } catch {
    return null;
  }
}

/**
 * Ends the installation in a remote shell by leaving the alternate screen. It is reported like a command of the
 * user, which tells the terminal that the echo of the typed lines can be removed.
 */
export const lastLineOfIntegration = "printf '\\033[?1049l'";
