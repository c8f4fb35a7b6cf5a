import { Subject } from "#shared/event-stream.ts";
import type { ShellIntegrationBridgeAddon } from "../terminal/addons/shell-integration-bridge-addon.ts";
import type { CommandPrompt } from "./command-prompt.ts";

const CONTAINER_TOOLS = ["docker", "docker-compose", "podman", "kubectl"];

const isShell = (word = ""): boolean => /^(?:\/.+\/)?(?:a|ba|c|da|fi|k|tc|z)?sh$/.test(word);

/** Whether a command opens a shell and does nothing else: neither `ssh web2 uptime` nor `sudo apt update`. */
function opensShell([program = "", ...words]: string[]): boolean {
  const hasOption = (option: RegExp) => words.some((word) => option.test(word));
  /** The places of the words that are neither options nor values of options. */
  const operandsAt = (optionWithValue: RegExp) =>
    words.flatMap((word, index) =>
      word.startsWith("-") || optionWithValue.test(words[index - 1] ?? "") ? [] : index,
    );
  if (program === "exec") return opensShell(words);
  if (program === "su") return !hasOption(/^(?:-\w*c$|--command)/);
  if (program === "sudo" || program === "doas") {
    const [command] = operandsAt(/^-\w*[ugp]$/);
    return command === undefined ? hasOption(/^-\w*[is]/) : opensShell(words.slice(command));
  }
  if (program === "ssh" || program === "mosh")
    // With these options, it only forwards ports.
    return operandsAt(/^-[bcDEeFIiJLlmoPpRSw]$/).length === 1 && !hasOption(/^-[^io]*[fN]/);
  if (CONTAINER_TOOLS.includes(program))
    // Compose opens a terminal by itself.
    return (
      /compose\b.* (?:exec|run) |\b(?:exec|run) (?:.* )?-\w*i/.test([program, ...words].join(" ")) &&
      isShell(words.at(-1))
    );
  return isShell(program) && words.every((word) => word.startsWith("-"));
}

/** Splits a script behind each line that opens a shell. One with a sign such as "<<" or ";" does more than that. */
export function splitByShell(script: string): string[] {
  const parts: string[][] = [[]];
  for (const line of script.trimEnd().split("\n")) {
    parts.at(-1)!.push(line);
    const command = line.replace(/\s+#.*/, "").trimEnd();
    if (!/^\s|[<>|&;]/.test(command) && opensShell(command.split(/\s+/))) parts.push([]);
  }
  return parts.map((lines) => lines.join("\n")).filter(Boolean);
}

/**
 * Keeps what a script has behind a line such as `sudo -i` or `ssh web2`. It is meant for the shell that this opens, and so
 * is entered at the next prompt.
 */
export class LinesForNextShell {
  /** No other shell has opened, so the lines were dropped. */
  readonly onDropped = new Subject<void>();
  /** One part for each further shell. */
  #parts: string[] = [];

  constructor(
    prompt: CommandPrompt,
    firstShell: ShellIntegrationBridgeAddon,
    enter: (lines: string) => unknown,
  ) {
    prompt.onFree.subscribe(() => {
      if (firstShell.isAtPrompt) this.#dropAsMissed();
      const lines = this.#parts.shift();
      if (lines) enter(lines);
    });
    // Most shells report this before they ask for a paste, and their prompt only after that.
    firstShell.onCommandExited.subscribe(() => this.#dropAsMissed());
  }

  keep(parts: string[]): void {
    this.#parts = parts;
  }

  drop(): void {
    this.#parts = [];
  }

  #dropAsMissed(): void {
    if (this.#parts.length > 0) this.onDropped.emit();
    this.drop();
  }
}
