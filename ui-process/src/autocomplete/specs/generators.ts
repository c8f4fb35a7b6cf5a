/*
 * Works out what may stand at the word after a row of parsed nodes. `suggestAfter` goes by the
 * type of the last node: an option or its argument may claim the next word; otherwise the word
 * falls to the next positional argument of the enclosing command, with that command's options
 * beside it where they are still allowed. `combineShortFlags` is a separate, later step: it takes
 * the node of the word being typed and rewrites a finished list for it.
 */
import type { ArgumentSpec, OptionSpec } from "#shared/terminal/completion-spec.ts";
import { type AutocompleteSuggestion, aliasesOf } from "../suggestions/suggestion.ts";
import {
  allowsOption,
  argumentAt,
  type CommandNode,
  type OptionArgumentNode,
  type OptionNode,
  type ParseNode,
} from "./walker.ts";

/** What may stand in the place of a word. */
export interface Candidates {
  suggestions: AutocompleteSuggestion[];
  template: string[];
}

/**
 * Its arrays can end up in a result as they are, so a caller must not change a result in place.
 */
const nothing: Candidates = { suggestions: [], template: [] };

/** The candidates for the word that follows the last of these nodes. */
export function suggestAfter(nodes: ParseNode[]): Candidates {
  const node = nodes.at(-1)!;
  if (node.type === "option") return suggestAfterOption(node, nodes);
  if (node.type === "option-argument") return suggestAfterOptionArgument(node, nodes);
  if (node.type !== "command") return suggestPositional(node.parent, nodes);
  // Subcommands are offered only straight after a command name, since the walker stops looking for
  // them at the first word that is not one.
  const { suggestions, template } = suggestPositional(node, nodes);
  return { suggestions: [...toItems("subcommand", node.spec.subcommands), ...suggestions], template };
}

function suggestAfterOption({ spec, parent }: OptionNode, nodes: ParseNode[]): Candidates {
  return spec.args?.[0] ? candidatesOf(spec.args[0]) : suggestPositional(parent, nodes);
}

function suggestAfterOptionArgument(
  { parent: option, index }: OptionArgumentNode,
  nodes: ParseNode[],
): Candidates {
  const next = argumentAt(option.spec.args, index + 1);
  if (next) return candidatesOf(next);
  const command = option.parent;
  if (nextPositional(command, nodes)) return suggestPositional(command, nodes);
  // Needs no check with `allowsOption`: the walker has just read an option of this command, and
  // its argument does not end the options.
  return { ...nothing, suggestions: optionItems(command) };
}

function suggestPositional(command: CommandNode, nodes: ParseNode[]): Candidates {
  const argument = nextPositional(command, nodes);
  const { suggestions, template } = argument ? candidatesOf(argument) : nothing;
  return {
    suggestions: [...suggestions, ...(allowsOption(command, nodes) ? optionItems(command) : [])],
    template,
  };
}

function nextPositional(command: CommandNode, nodes: ParseNode[]): ArgumentSpec | undefined {
  // Goes on from the stored index, not from a count, because unknown words take up positions too:
  // after "cat --nonsense file" the last index is 1, so the next position is 2. Comparing parents
  // keeps out the arguments of an outer command.
  const last = nodes.filter((node) => node.type === "argument").findLast(({ parent }) => parent === command);
  return argumentAt(command.spec.args, last ? last.index + 1 : 0);
}

const candidatesOf = ({ suggestions, template = [] }: ArgumentSpec): Candidates => ({
  suggestions: specSuggestionsToItems(suggestions),
  template,
});

function specSuggestionsToItems(suggestions: ArgumentSpec["suggestions"] = []): AutocompleteSuggestion[] {
  return suggestions.flatMap((suggestion): AutocompleteSuggestion[] => {
    const { name, description, type, insertValue } =
      typeof suggestion === "string" ? { name: suggestion } : suggestion;
    if (!name) return [];
    // Folders and files are only those that a listing has found.
    const kind = type === "option" || type === "subcommand" ? type : "argument";
    return [{ type: kind, name, description, insertValue, insertionMode: "append" }];
  });
}

const toItems = (type: "subcommand" | "option", specs: OptionSpec[] = []): AutocompleteSuggestion[] =>
  specs.map(({ name, description }) => ({ type, name, description, insertionMode: "append" }));

export const optionItems = (command: CommandNode) => toItems("option", command.spec.options);

/** After "-a", offers "-ab" in the place of "-b". */
export function combineShortFlags(
  node: ParseNode,
  suggestions: AutocompleteSuggestion[],
): AutocompleteSuggestion[] {
  const word = node.token.content;
  if (node.type !== "option" || !/^-[^-]/.test(word)) return suggestions;
  if (node.parent.spec.parserDirectives?.flagsArePosixNoncompliant) return suggestions;
  // A letter after "-m" would be its argument, and one after "-name" would make another word of it.
  const isLongName = word.length > 2 && aliasesOf(node.spec).includes(word);
  if (isLongName || word.includes("=") || node.spec.args?.some(({ isOptional }) => !isOptional))
    return suggestions;
  const letters = [...word.slice(1)];
  return suggestions.flatMap((suggestion) => {
    const names = aliasesOf(suggestion);
    const short = names.find((name) => /^-[^-]$/.test(name));
    // With "-la" typed the letters are "l" and "a", so an option called "-a" or "-l" drops out,
    // whatever its other names are.
    const isTyped = names.some((name) => letters.includes(name.replace(/^-+/, "")));
    // Rows that are no options, or have no one-letter name, cannot join the group and are dropped.
    return suggestion.type === "option" && short && !isTyped
      ? [{ ...suggestion, name: word + short[1] }]
      : [];
  });
}
