import { hasControlCharacter } from "../terminal/control-characters.ts";

/** The number of the operating-system-command sequences by which a shell reports what it does. */
export const VellmarShellIntegrationIdentifier = 4545;

export type ShellIntegrationAction =
  | { type: "setCwd"; cwd: string }
  /** Comes after the directory if the line that follows is edited with the keys of vi. */
  | { type: "viKeys" }
  | { type: "shellPromptBegins" }
  | { type: "shellPromptEnds" }
  | { type: "commandStarted"; command: string }
  | { type: "commandExited"; exitCode: string };

/** A new secret for one session. Only its shell gets it, so whatever else is printed there cannot pose as a report. */
export function drawReportSecret(): string {
  return crypto.randomUUID().replaceAll("-", "");
}

/** Parses one sequence. Returns nothing if it lacks the session's secret, or is malformed. */
export function parseShellIntegrationSequence(
  payload: string,
  secret: string,
): ShellIntegrationAction | null {
  return payload.startsWith(`${secret};`) ? parseReport(payload.slice(secret.length + 1)) : null;
}

/** Parses a sequence whose secret is unknown, or that has none because it was recorded before there were any. */
export function parseRecordedSequence(payload: string): ShellIntegrationAction | null {
  return parseReport(payload.replace(/^[0-9a-f]{32};/, ""));
}

function parseReport(payload: string): ShellIntegrationAction | null {
  if (payload === "ViKeys") return { type: "viKeys" };
  if (payload === "ShellPromptBegins") return { type: "shellPromptBegins" };
  if (payload === "ShellPromptEnds") return { type: "shellPromptEnds" };
  const [, name, argument] = /^(SetCwd|CommandStarted|CommandExited);(\S+)$/.exec(payload) ?? [];
  if (!name || !argument) return null;
  if (name === "CommandExited") return { type: "commandExited", exitCode: argument };
  const text = decodeArgument(argument);
  if (text === null) return null;
  if (name === "CommandStarted") return { type: "commandStarted", command: text };
  // A directory is typed again when a workspace opens.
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
