import { readFileSync } from "node:fs";
import { join } from "node:path";
import { lateIntegrationScripts } from "#shared/connecting/late-integration-scripts.ts";
import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { escapeWord } from "#shared/terminal/escape-word.ts";

/** The lines to type into a shell to install shell integration, or the reason why there are none. */
type ShellIntegrationLines =
  | { success: true; lines: string[] }
  | { success: false; reason: "integration_has_been_installed" | "unsupported_shell" };

const unsupported: ShellIntegrationLines = { success: false, reason: "unsupported_shell" };

/** For a local shell, which can read the installation's start-up scripts. */
export function getShellIntegrationLines(
  shellName: string,
  { skipRuntimeShells = false } = {},
): ShellIntegrationLines {
  if (["bash", "zsh", "fish"].includes(shellName)) {
    return { success: false, reason: "integration_has_been_installed" };
  }
  const script = lateIntegrationScripts.get(shellName);
  if (!script || skipRuntimeShells) return unsupported;
  const path = escapeWord(join(getEnvironment().shellInjectionDirectory, script));
  return { success: true, lines: [`${shellName === "tcsh" ? "source" : "."} ${path}`] };
}

/**
 * The echo of the lines behind it stays on the alternate screen. It removes itself from the history, where that has
 * recorded it, before a prompt command can save it.
 */
const firstLine = `printf '\\033[?1049h';[[ $(builtin history 1) =~ ([0-9]+).*\\?1049h ]]&&builtin history -d \${BASH_REMATCH[1]}`;

/** For a remote shell, into which the whole script is typed. */
export function getShellIntegrationScriptLines(shellName: string, secret: string): ShellIntegrationLines {
  if (shellName !== "bash") return unsupported;
  const script = readFileSync(join(getEnvironment().shellInjectionDirectory, "integration.bash"), "utf8");
  const lines = script
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith("#"));
  // A trap that logs each command sees no more of the secret than that it is read. The last line, which has it, is the
  // one that the script removes from every history, before a prompt command can save it.
  const compound = ["{", "IFS= read -r _vellmar_secret", ...lines, `} <<<"\${_vellmar_secret-${secret}}"`];
  return { success: true, lines: [firstLine, ...compound, lastLineOfIntegration] };
}

/** A blank before each line keeps it out of the history of most shells. */
export function typedForm(lines: readonly string[]): string {
  return ` ${lines.join("\r ")}\r`;
}
