import { type Directive, LineType, parse, type Section } from "ssh-config";

/** A keyword in lower case, with its value. */
type Setting = [keyword: string, value: string];

interface Block {
  /** Its place in the file. */
  order: number;
  patterns: string[];
  settings: Setting[];
}

/** What a configuration says about one name. */
export interface HostSettings {
  /** Every setting that applies, in the file's order. */
  all: Setting[];
  /** Those of the blocks that spell the name out. */
  own: Setting[];
}

export const valuesOf = (settings: Setting[], wanted: string): string[] =>
  settings.filter(([keyword]) => keyword === wanted).map(([, value]) => value);

const isPattern = (text: string) => /[!?*]/.test(text);

/**
 * An OpenSSH configuration. The library only parses it: its own way to compute settings runs the command of a
 * `Match exec` line, and reads the whole file again for every name.
 */
export class OpenSshSettings {
  readonly #blocksByName = new Map<string, Block[]>();
  readonly #patternBlocks: Block[] = [];

  /** Fails for a text that cannot be parsed. */
  constructor(text: string) {
    for (const block of readBlocks(text)) {
      for (const name of new Set(block.patterns.filter((pattern) => !isPattern(pattern)))) {
        if (!this.#blocksByName.has(name)) this.#blocksByName.set(name, []);
        this.#blocksByName.get(name)!.push(block);
      }
      if (block.patterns.some((pattern) => /^(?!!).*[?*]/.test(pattern))) this.#patternBlocks.push(block);
    }
  }

  /** The names that `Host` lines spell out, in the file's order. */
  get names(): string[] {
    return [...this.#blocksByName.keys()];
  }

  compute(name: string): HostSettings {
    const admits = ({ patterns }: Block) =>
      !patterns.some((pattern) => pattern.startsWith("!") && matches(pattern.slice(1), name));
    const own = (this.#blocksByName.get(name) ?? []).filter(admits);
    const general = this.#patternBlocks.filter(
      (block) => block.patterns.some((pattern) => matches(pattern, name)) && admits(block),
    );
    const all = [...new Set([...own, ...general])].sort((one, other) => one.order - other.order);
    return { all: all.flatMap(({ settings }) => settings), own: own.flatMap(({ settings }) => settings) };
  }
}

/** What stands before the first block applies to every name. `Match` blocks apply to none. */
function readBlocks(text: string): Block[] {
  const lines = parse(withoutBareKeywords(text)).filter(isDirective);
  const loose = lines.filter((line) => !("config" in line));
  const sections = lines.filter((line): line is Section => line.param.toLowerCase() === "host");
  return [
    { patterns: ["*"], lines: loose },
    ...sections.map(({ value, config }) => ({ patterns: wordsOf(value), lines: config.filter(isDirective) })),
  ].map(({ patterns, lines }, order) => ({
    order,
    patterns,
    settings: lines.map(({ param, value }): Setting => [param.toLowerCase(), wordsOf(value).join(" ")]),
  }));
}

/** The parser would join a keyword that has no value with the next line. */
const withoutBareKeywords = (text: string) =>
  text.replace(/^[ \t]*([^\s=#]+)[ \t=]*$/gm, (_, keyword) =>
    /^(host|match)$/i.test(keyword) ? "Host !*" : "",
  );

const isDirective = (line: { type: LineType }): line is Directive => line.type === LineType.DIRECTIVE;

/** The parser also splits at "=", which belongs to the word in `SendEnv NAME=value`. */
function wordsOf(value: Directive["value"]): string[] {
  if (typeof value === "string") return [value];
  const words: string[] = [];
  for (const { val, separator } of value) words.push(separator === "=" ? `${words.pop()}=${val}` : val);
  return words;
}

/** `*` is any text and `?` at most one character. A regular expression could be made to backtrack for hours. */
function matches(pattern: string, name: string): boolean {
  if (pattern === "*") return true;
  // The lengths of the name's beginnings that the pattern so far can match, in rising order.
  let lengths = [0];
  for (const character of pattern.split("")) {
    const [shortest] = lengths;
    if (shortest === undefined) return false;
    if (character === "*")
      lengths = Array.from({ length: name.length - shortest + 1 }, (_, n) => shortest + n);
    else if (character === "?")
      lengths = [...new Set(lengths.flatMap((n) => [n, Math.min(n + 1, name.length)]))];
    else lengths = lengths.filter((n) => name[n] === character).map((n) => n + 1);
  }
  return lengths.includes(name.length);
}
