export interface Token {
  /** The word as the command gets it: without quotes and escapes. */
  content: string;
  /** Where it begins in the line. */
  start: number;
}

export interface TypedCommand {
  /** The finished words of the command, without its redirections. */
  words: Token[];
  /** The word at the end of the line; an empty one after a blank. */
  last: Token;
  /** The last word names a file after "<" or ">". */
  isRedirected: boolean;
}

const redirection = /\d*(?:[<>]+[&|]?|&>+)/y;
const piece = /'([^']*)'?|"((?:\\.|[^"\\])*)\\?"?|\\(.?)|([^\s'"\\|;&<>]+|[^\S \t\n])/sy;

/** Splits the last command of a line, which may end in the middle of a quote. */
export function splitCommandLine(line: string): TypedCommand {
  let words: Token[] = [];
  let word: Token | undefined;
  let isRedirected = false;
  let at = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const match = pattern.exec(line);
    if (match) at = pattern.lastIndex;
    return match;
  };
  const endWord = () => {
    if (!word) return;
    if (!isRedirected) words.push(word);
    word = undefined;
    isRedirected = false;
  };

  while (at < line.length) {
    const start = at;
    // A digit only names a file descriptor where it is a word of its own.
    if (!(word && /\d/.test(line[at]!)) && take(redirection)) {
      endWord();
      isRedirected = true;
      continue;
    }
    const [text, single, double, escaped, plain] = take(piece) ?? [];
    if (text) {
      word ??= { content: "", start };
      word.content += single ?? double?.replace(/\\([$`"\\])/g, "$1") ?? escaped ?? plain;
      continue;
    }
    endWord();
    if (/[ \t]/.test(line[at++]!)) continue;
    words = [];
    isRedirected = false;
  }
  return { words, last: word ?? { content: "", start: line.length }, isRedirected };
}
