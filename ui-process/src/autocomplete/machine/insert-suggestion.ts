import { escapeWord } from "#shared/terminal/escape-word.ts";
import { showsPasswordPrompt } from "../sources/password-prompt-detector.ts";
import { aliasesOf, pathKinds, type SuggestionMatch } from "../suggestions/suggestion.ts";
import { type AutocompleteContext, memoryOf } from "./autocomplete-context.ts";

/** Types a chosen row into the terminal. */
export function insertSuggestion(context: AutocompleteContext, { item, matches }: SuggestionMatch): void {
  const { mediator, line, lastStrategy } = context;
  const matchedName = matches?.find(({ key }) => key === "name")?.value;
  const text = item.insertValue ?? matchedName ?? aliasesOf(item)[0]!;

  if (item.type === "password") {
    // The program may have given up asking, and then a shell would get the password.
    if (!showsPasswordPrompt(mediator)) return;
    memoryOf(mediator).favouritePasswordRefLocalId = item.meta?.refLocalId;
    // Past the emulator, whose keys are broadcast to the other panes.
    mediator.multiplayerShellBridge.processTerminalData(`${text}\r`);
  } else if (item.insertionMode === "replace") {
    if (item.executable) line.run(text);
    else line.replace(text);
  } else if (item.insertionMode === "append" && lastStrategy) {
    const isFolder = item.type === "folder";
    const isPath = pathKinds.some((kind) => kind === item.type);
    const word = isPath ? toPathWord(lastStrategy.typedFolder ?? "", text) : text;
    line.replaceFrom(lastStrategy.wordStart, isFolder ? word : `${word} `, { goesOn: isFolder });
  }
}

export function toPathWord(typedFolder: string, name: string): string {
  const path = typedFolder + name;
  if (typedFolder.startsWith("~/")) return `~${escapeWord(path.slice(1))}`;
  // The command would take it for an option.
  return (path.startsWith("-") ? "./" : "") + escapeWord(path);
}
