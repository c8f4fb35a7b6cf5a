/** Reads an exit code as a shell reports it: the leading digits count, whatever follows them. */
export function tryConvertExitCode(value: unknown): number | null {
  if (typeof value === "number") return value;
  const code = Number.parseInt(String(value), 10);
  return Number.isNaN(code) ? null : code;
}
