import { getEnvironment } from "./environment/environment.ts";

/** Quotes a local path so that the local shell reads it as one word. */
export function escapeLocalPath(path: string): string {
  if (/^[\w@%+=:,./-]+$/.test(path)) return path;
  if (getEnvironment().platform !== "win") return `'${path.replaceAll("'", "'\\''")}'`;
  if (/^[\w@+=:,./\\-]+$/.test(path)) return path;
  // Double quotes work in all Windows shells, but PowerShell would still expand these two characters.
  return /[$`]/.test(path) ? `'${path.replaceAll("'", "''")}'` : `"${path}"`;
}
