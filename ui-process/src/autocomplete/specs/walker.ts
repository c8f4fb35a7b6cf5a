import type { ArgumentSpec, CommandSpec, Names, OptionSpec } from "#shared/terminal/completion-spec.ts";
import { aliasesOf } from "../suggestions/suggestion.ts";
import type { Token } from "./shell-words.ts";
import type { LoadSpec } from "./spec-loader.ts";

export interface CommandNode {
  type: "command";
  token: Token;
  spec: CommandSpec;
  /** Of a subcommand. */
  parent?: CommandNode;
}

export interface OptionNode {
  type: "option";
  token: Token;
  spec: OptionSpec;
  parent: CommandNode;
}

/** `index` is the position among the arguments of the parent. */
export type OptionArgumentNode = {
  type: "option-argument";
  token: Token;
  spec: ArgumentSpec;
  parent: OptionNode;
  index: number;
};

/** What one word of a command line is. */
export type ParseNode =
  | CommandNode
  | OptionNode
  | OptionArgumentNode
  | { type: "argument"; token: Token; spec: ArgumentSpec; parent: CommandNode; index: number }
  | { type: "unknown"; token: Token; parent: CommandNode };

const endOfOptions: OptionSpec = { name: "--" };

/** A node for each word, in their order. They end early at a nested command that has no spec. */
export async function parseCommandWithSpecs(
  words: Token[],
  loadSpec: LoadSpec,
): Promise<ParseNode[] | undefined> {
  const spec = words[0] && (await loadSpec(words[0].content));
  if (!spec) return undefined;
  let command: CommandNode = { type: "command", token: words[0]!, spec };
  const nodes: ParseNode[] = [command];
  for (const token of words.slice(1)) {
    const subcommand = findByName(command.spec.subcommands, token.content);
    if (!subcommand) break;
    command = { type: "command", token, spec: subcommand, parent: command };
    nodes.push(command);
  }
  return [...nodes, ...(await walkArgumentsAndOptions(words, command, nodes.length, loadSpec))];
}

async function walkArgumentsAndOptions(
  words: Token[],
  parent: CommandNode,
  start: number,
  loadSpec: LoadSpec,
): Promise<ParseNode[]> {
  const nodes: ParseNode[] = [];
  let position = 0;
  while (start + nodes.length < words.length) {
    const [token, ...following] = words.slice(start + nodes.length) as [Token, ...Token[]];
    if (looksLikeOption(token.content) && allowsOption(parent, nodes)) {
      const spec = findOption(parent.spec, token.content);
      if (spec) {
        const option: OptionNode = { type: "option", token, spec, parent };
        nodes.push(option, ...takeOptionArguments(option, following));
      } else {
        nodes.push({ type: "unknown", token, parent });
        position++;
      }
      continue;
    }
    const spec = argumentAt(parent.spec.args, position);
    if (spec?.isCommand)
      return [...nodes, ...((await parseCommandWithSpecs([token, ...following], loadSpec)) ?? [])];
    nodes.push(
      spec ? { type: "argument", token, spec, parent, index: position } : { type: "unknown", token, parent },
    );
    position++;
  }
  return nodes;
}

function takeOptionArguments(parent: OptionNode, words: Token[]): OptionArgumentNode[] {
  const { args = [] } = parent.spec;
  const nodes: OptionArgumentNode[] = [];
  for (const [index, token] of words.entries()) {
    const spec = argumentAt(args, index);
    // An argument that may be left out does not swallow the next option.
    if (!spec || (looksLikeOption(token.content) && (spec.isOptional || spec !== args[index]))) break;
    nodes.push({ type: "option-argument", token, spec, parent, index });
  }
  return nodes;
}

function findOption({ options, parserDirectives }: CommandSpec, word: string): OptionSpec | undefined {
  if (word === "--") return endOfOptions;
  const named = findByName(options, word);
  if (named) return named;
  if (word.includes("=")) {
    const assigned = findByName(options, word.slice(0, word.indexOf("=")));
    // The word holds the option's argument already.
    return assigned && { ...assigned, args: undefined };
  }
  if (parserDirectives?.flagsArePosixNoncompliant) return undefined;
  // Of a group such as "-am", only the last letter can take an argument.
  const group = [...word.slice(1)].map((letter) => findByName(options, `-${letter}`));
  return word.startsWith("--") || group.includes(undefined) ? undefined : group.at(-1);
}

/** Whether an option of the command may follow these nodes. */
export function allowsOption(command: CommandNode, nodes: ParseNode[]): boolean {
  const mustPrecede = command.spec.parserDirectives?.optionsMustPrecedeArguments;
  return !nodes.some(
    (node) =>
      node.parent === command &&
      (node.type === "argument" ? mustPrecede : node.type === "option" && node.spec === endOfOptions),
  );
}

/** A variadic argument takes every position from its own on. */
export function argumentAt(args: ArgumentSpec[] = [], position: number): ArgumentSpec | undefined {
  return args.find((argument, index) => index === position || (index < position && argument.isVariadic));
}

export const looksLikeOption = (word: string) => word.startsWith("-");

const findByName = <Spec extends { name: Names }>(specs: Spec[] = [], word: string) =>
  specs.find((spec) => aliasesOf(spec).includes(word));
