import { getEnvironment } from "./environment/environment.ts";

/** Writes the path of a file on this machine so that the local shell reads it as one word. */
export function escapeLocalPath(path: string): string {
  if (/^[\w@%+=:,./-]+$/.test(path)) return path;
  if (getEnvironment().platform !== "win") return `'${path.replaceAll("'", "'\\''")}'`;
  if (/^[\w@+=:,./\\-]+$/.test(path)) return path;
  // In double quotes, which all shells there know, PowerShell would still read these two.
  return /[$`]/.test(path) ? `'${path.replaceAll("'", "''")}'` : `"${path}"`;
}
