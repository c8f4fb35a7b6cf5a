import { HistoryCommand, isValidCommandForHistory } from "#shared/records/history-command.ts";

const MOST_ENTRIES = 1000;
/** An entry can take several lines, and an endless line must not be sent whole. */
const TAIL = "tail -c 500000";
/** Whatever a shell's start-up files print comes before this line. */
const START = "--- history ---";

interface HistoryFile {
  /** A script for `sh` that prints the end of the file. */
  print: string;
  /** The entries, oldest first. */
  parse(text: string): string[];
}

const files: Record<string, HistoryFile> = {
  bash: { print: `${TAIL} "\${HISTFILE:-$HOME/.bash_history}"`, parse: parseBash },
  // In hexadecimal, because the file is not valid UTF-8.
  zsh: {
    print: `for file in "$HISTFILE" "\${ZDOTDIR:-$HOME}/.zsh_history" "$HOME/.histfile"; do test -f "$file" && break; done; ${TAIL} "$file" | od -An -v -tx1`,
    parse: (dump) => parseZsh(decodeZshBytes(dump)),
  },
  fish: { print: `${TAIL} "\${XDG_DATA_HOME:-$HOME/.local/share}/fish/fish_history"`, parse: parseFish },
};

/** The command that prints a shell's history file; none for a shell whose file is not known. */
export const getHistoryCommand = (shell: string): string | undefined =>
  Object.hasOwn(files, shell)
    ? `sh -c 'echo; echo ${START}; exec 2>/dev/null; ${files[shell]!.print}'`
    : undefined;

/** The last entries in that command's output, each once and rated by its count: the most used first, then the newest. */
export function parseShellHistory(shell: string, output: string): HistoryCommand[] {
  const start = output.indexOf(`\n${START}\n`);
  if (start < 0) return [];
  const entries = files[shell]!.parse(output.slice(start + START.length + 2));
  const counts = new Map<string, number>();
  for (const entry of entries.filter(Boolean).slice(-MOST_ENTRIES).reverse()) {
    const script = entry.trimEnd();
    if (isValidCommandForHistory(script)) counts.set(script, (counts.get(script) ?? 0) + 1);
  }
  return Array.from(counts, ([script, rating]) => new HistoryCommand({ script, rating })).sort(
    (a, b) => b.rating - a.rating,
  );
}

/** A line for each entry, with a line for its time before it if bash is told to keep that. */
function parseBash(text: string): string[] {
  return text.split("\n").filter((line) => !/^#\d+$/.test(line));
}

/** A backslash continues an entry on the next line. The extended form begins with ": time:duration;". */
function parseZsh(text: string): string[] {
  return text.split(/(?<!\\)\n/).map((entry) => entry.replace(/^: *\d+:\d+;/, "").replaceAll("\\\n", "\n"));
}

/** Zsh writes some bytes as this one, followed by the byte with one bit flipped. */
const ZSH_META = 0x83;

function decodeZshBytes(dump: string): string {
  const written = (dump.match(/[0-9a-f]{2}/g) ?? []).map((hex) => Number.parseInt(hex, 16));
  const bytes: number[] = [];
  for (let at = 0; at < written.length; at++) {
    bytes.push(written[at] === ZSH_META ? written[++at]! ^ 0x20 : written[at]!);
  }
  return new TextDecoder().decode(Uint8Array.from(bytes));
}

function parseFish(text: string): string[] {
  return Array.from(text.matchAll(/^- cmd: (.*)$/gm), ([, escaped]) =>
    escaped!.replace(/\\([\\n])/g, (_, letter) => (letter === "n" ? "\n" : "\\")),
  );
}
