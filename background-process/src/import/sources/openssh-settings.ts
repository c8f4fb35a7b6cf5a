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

const LETTER_COUNT = 3;

/** The end of the pattern's longest text without wildcards. */
function lettersOf(pattern: string): string {
  const [longest = ""] = pattern.split(/[?*]+/).sort((one, other) => other.length - one.length);
  return longest.slice(-LETTER_COUNT);
}

/** Every text that `lettersOf` can give for a pattern that matches the name. */
function partsOf(name: string): Set<string> {
  const parts = new Set([""]);
  for (let start = 0; start < name.length; start++)
    for (let length = 1; length <= LETTER_COUNT; length++) parts.add(name.slice(start, start + length));
  return parts;
}

const isPattern = (text: string) => /[!?*]/.test(text);

/**
 * An OpenSSH configuration. The library only parses it: its own way to compute settings runs the command of a
 * `Match exec` line, and reads the whole file again for every name.
 */
export class OpenSshSettings {
  readonly #blocksByName = new Map<string, Block[]>();
  /** By a few letters that a name must contain to match, so that few blocks are compared with it. */
  readonly #blocksByLetters = new Map<string, Set<Block>>();

  /** Fails for a text that cannot be parsed. */
  constructor(text: string) {
    for (const block of withoutOverruled(readBlocks(text))) {
      for (const name of new Set(block.patterns.filter((pattern) => !isPattern(pattern)))) {
        if (!this.#blocksByName.has(name)) this.#blocksByName.set(name, []);
        this.#blocksByName.get(name)!.push(block);
      }
      if (block.settings.length === 0) continue;
      for (const pattern of block.patterns.filter((each) => /^(?!!).*[?*]/.test(each))) {
        const letters = lettersOf(pattern);
        if (!this.#blocksByLetters.has(letters)) this.#blocksByLetters.set(letters, new Set());
        this.#blocksByLetters.get(letters)!.add(block);
      }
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
    const general = [...partsOf(name)]
      .flatMap((letters) => [...(this.#blocksByLetters.get(letters) ?? [])])
      .filter((block) => block.patterns.some((pattern) => matches(pattern, name)) && admits(block));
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

/** Of these, every value counts; of the others only the first. */
const listKeywords = /^(identityfile|(local|remote|dynamic)forward)$/;

/** Leaves out what an earlier block for the same names has already set, so that a thousand such blocks cost no time. */
function withoutOverruled(blocks: Block[]): Block[] {
  const seen = new Map<string, Set<string>>();
  return blocks.map((block) => {
    const names = block.patterns.join(" ");
    const set = seen.get(names) ?? new Set();
    seen.set(names, set);
    const settings = block.settings.filter(([keyword]) => {
      if (set.has(keyword)) return false;
      if (!listKeywords.test(keyword)) set.add(keyword);
      return true;
    });
    return { ...block, settings };
  });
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

/** `*` is any text and `?` exactly one character. A regular expression could be made to backtrack for hours. */
function matches(pattern: string, name: string): boolean {
  let [at, inName] = [0, 0];
  // Where the latest "*" stands, and where in the name the text after it was last tried.
  let [star, tried] = [-1, 0];
  while (inName < name.length) {
    if (pattern[at] === "*") {
      star = at++;
      tried = inName;
    } else if (pattern[at] === "?" || pattern[at] === name[inName]) {
      at++;
      inName++;
    } else if (star >= 0) {
      at = star + 1;
      inName = ++tried;
    } else {
      return false;
    }
  }
  while (pattern[at] === "*") at++;
  return at === pattern.length;
}
