import type { ShellType } from "#shared/connecting/service-provider.ts";

/** The command that tells which shell a host gives its user. */
export const SHELL_PROBE = "echo vellmar:$SHELL";

/** From what the probe has printed; the login may say more before it. */
export function parseShellType(output: string): ShellType {
  const [, path] = /^vellmar:(.*)$/m.exec(output.replaceAll("\r", "")) ?? [];
  if (path === undefined) return { name: "", echoSupported: false };
  // Windows has no such variable, and its older shell prints the name instead.
  const name = path.trim().split("/").at(-1)!;
  return { name: name === "" || name === "$SHELL" ? "windows" : name, echoSupported: true };
}
