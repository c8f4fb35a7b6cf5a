import { type AutocompleteSuggestion, pathKinds, type SuggestionKind } from "../suggestions/suggestion.ts";
import { type Candidates, combineShortFlags, optionItems, suggestAfter } from "./generators.ts";
import { splitCommandLine, type TypedCommand } from "./shell-words.ts";
import type { LoadSpec } from "./spec-loader.ts";
import { allowsOption, looksLikeOption, parseCommandWithSpecs } from "./walker.ts";

/** How a typed line is completed. */
export interface Strategy {
  sentence: string;
  lastWord: string;
  /** Where the last word begins in the line. */
  wordStart: number;
  /** What the spec asks for besides its own suggestions; "empty" on an empty line. */
  template: string[];
  queryFor: SuggestionKind[];
  /** The subcommands, options and arguments that may stand at the last word. */
  suggestions: AutocompleteSuggestion[];
  /** Set where paths are suggested: the last word up to its last slash. Only an unquoted "~/" stays "~/". */
  typedFolder?: string;
}

export const specKinds = ["subcommand", "argument", "option"] as const;

const anyPath: Candidates = { suggestions: [], template: ["filepaths"] };

export async function deriveStrategy(sentence: string, loadSpec: LoadSpec): Promise<Strategy> {
  const command = splitCommandLine(sentence);
  const { content: lastWord, start: wordStart } = command.last;
  const { suggestions, template } =
    sentence === "" ? { suggestions: [], template: ["empty"] } : await findCandidates(command, loadSpec);
  const paths = looksLikeOption(lastWord) ? [] : pathKindsOf(template);
  const folder = lastWord.slice(0, lastWord.lastIndexOf("/") + 1);
  const isQuotedTilde = folder.startsWith("~") && !sentence.startsWith("~/", wordStart);
  return {
    sentence,
    lastWord,
    wordStart,
    template,
    suggestions,
    queryFor: [...specKinds, ...paths, "snippet", "history"],
    typedFolder: paths.length === 0 ? undefined : (isQuotedTilde ? "./" : "") + folder,
  };
}

async function findCandidates(
  { words, last, isRedirected }: TypedCommand,
  loadSpec: LoadSpec,
): Promise<Candidates> {
  if (isRedirected) return anyPath;
  if (words.length === 0) return last.content.includes("/") ? anyPath : { suggestions: [], template: [] };
  const nodes = (await parseCommandWithSpecs([...words, last], loadSpec)) ?? [];
  if (nodes.length < words.length) return anyPath;
  const candidates = suggestAfter(nodes.slice(0, words.length));
  const node = nodes[words.length];
  if (!node || (node.type !== "option" && node.type !== "unknown") || !looksLikeOption(last.content))
    return candidates;
  // The option before this word may take an argument, but the user has begun another option.
  const isOffered = candidates.suggestions.some(({ type }) => type === "option");
  const options = !isOffered && allowsOption(node.parent, nodes.slice(0, -1)) ? optionItems(node.parent) : [];
  return { ...candidates, suggestions: combineShortFlags(node, [...candidates.suggestions, ...options]) };
}

function pathKindsOf(template: string[]): readonly SuggestionKind[] {
  if (template.includes("filepaths")) return pathKinds;
  return template.includes("folders") ? ["folder"] : [];
}
