/**
 * Reduces a command line to the name of its program and looks that name up in a list; a name that
 * is not listed becomes "other".
 */
export const knownShellKinds = [
  "wsl",
  "wsl2",
  "pwsh",
  "powershell",
  "ash",
  "bash",
  "csh",
  "dash",
  "fish",
  "ksh",
  "mksh",
  "nu",
  "sh",
  "tcsh",
  "zsh",
  "git-bash",
  "other",
] as const;

export type ShellKind = (typeof knownShellKinds)[number];

/** Which shell a command line starts. */
export function getShellKind<Kind extends string = ShellKind>(
  command: string | null | undefined,
  options: { allowList?: readonly Kind[] } = {},
): Kind | "other" {
  const program = command?.split(" ")[0]?.split(/[\\/]/).at(-1) ?? "";
  // So "/usr/bin/zsh -l" gives "zsh", and "PowerShell.EXE" gives "powershell".
  const name = program.replace(/\.exe$/i, "").toLowerCase();
  const allowList = options.allowList ?? (knownShellKinds as readonly string[] as readonly Kind[]);
  return allowList.find((kind) => kind === name) ?? "other";
}
