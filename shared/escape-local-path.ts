import { getEnvironment } from "./environment/environment.ts";
import { escapeWord } from "./terminal/escape-word.ts";

/** Quotes a local path so that the local shell reads it as one word. */
export function escapeLocalPath(path: string): string {
  if (getEnvironment().platform !== "win") return escapeWord(path);
  if (/^(?:[\w@%+=:,./-]+|[\w@+=:,./\\-]+)$/.test(path)) return path;
  // Double quotes work in all Windows shells, but PowerShell would still expand these two characters.
  return /[$`]/.test(path) ? `'${path.replaceAll("'", "''")}'` : `"${path}"`;
}
