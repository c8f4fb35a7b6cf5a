/** As a key, a tab completes a word. These keys give the character instead, in most shells and programs. */
export const typeTabs = (line: string, takesMarks: boolean): string =>
  line.replace(/\t+/g, (tabs) =>
    takesMarks ? `\x1b[200~${tabs}\x1b[201~` : tabs.replaceAll("\t", "\x16\t"),
  );

interface ShellLanguage {
  /** What stands for a tab outside of quotes. */
  tab: string;
  escapesInSingleQuotes: boolean;
}

export const shellsWithoutTabs = {
  fish: { tab: "\\t", escapesInSingleQuotes: true },
  busybox: { tab: "$'\\t'", escapesInSingleQuotes: false },
} satisfies Record<string, ShellLanguage>;

/**
 * No key gives a tab in some shells. For those this writes a tab as a blank, and one inside quotes as the escape that
 * the shell has for it outside of them.
 */
export class WrittenTabs {
  readonly #language: ShellLanguage;
  #quote = "";

  constructor(language: ShellLanguage) {
    this.#language = language;
  }

  /** Takes the lines of a script in order, since quotes can span several. */
  type(line: string): string {
    let typed = "";
    for (let at = 0; at < line.length; at++) {
      const sign = line[at]!;
      if (!this.#quote && sign === "#" && /(?:^|[\s;|&(])$/.test(line.slice(0, at))) {
        return typed + line.slice(at).replaceAll("\t", " ");
      }
      if (sign === "\\" && (this.#quote !== "'" || this.#language.escapesInSingleQuotes)) {
        const next = line[++at] ?? "";
        if (next !== "\t") typed += sign + next;
        else typed += this.#quote ? `\\\\${this.#tab}` : this.#language.tab;
        continue;
      }
      typed += sign === "\t" ? this.#tab : sign;
      if (sign === this.#quote) this.#quote = "";
      else if (!this.#quote && /['"]/.test(sign)) this.#quote = sign;
    }
    return typed;
  }

  get #tab(): string {
    return this.#quote ? this.#quote + this.#language.tab + this.#quote : " ";
  }
}
