import type { ShellIntegrationFailure } from "#shared/connecting/service-provider.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import type { ListLocalFolder, PathResult } from "../sources/remote-paths-fetcher.ts";
import type { TypedLine } from "../sources/typed-line.ts";
import type { Strategy } from "../specs/strategy.ts";
import type { AutocompleteSuggestion, SuggestionMatch } from "../suggestions/suggestion.ts";
import type { SuggestionsDb } from "../suggestions/suggestions-db.ts";

export interface AutocompleteInput {
  mediator: TerminalMediator;
  /** Snippets, past commands and passwords are read when a list is made, so a closed popup costs nothing. */
  getState(): RootState;
  listLocalFolder: ListLocalFolder;
}

export interface AutocompleteContext extends AutocompleteInput {
  line: TypedLine;
  db: SuggestionsDb;
  lastStrategy?: Strategy;
  /** They stay as they are while the user moves through them. */
  rows: SuggestionMatch[];
  /** -1 until the user enters the list. */
  activeIndex: number;
  pathsFetchingStatus: PathResult["status"];
  /** The terminal does not have the focus. */
  isPaused: boolean;
}

export type DismissReason = "userEscaped" | "userScrolled" | "userClickedOutside";

export type AutocompleteEvent =
  | { type: "input"; strategy: Strategy }
  /** A key has gone to the shell that adds or erases text. */
  | { type: "typing" }
  | ({ type: "syncPaths" } & PathResult)
  | { type: "passwordPromptDetected"; isShown: boolean }
  | { type: "shellIntegrationSkipped" | "shellIntegrationStarted" | "shellIntegrationActivated" }
  | { type: "shellIntegrationFailed"; reason: ShellIntegrationFailure }
  | { type: "updateActiveSuggestion"; diff: number }
  /** `at` is the row of a click. */
  | { type: "selectSuggestion"; triggeredBy: "keyboard button" | "mouse click"; at?: number }
  | { type: "dismiss"; reason: DismissReason }
  | { type: "close" | "disconnected" | "pause" | "resume" };

export interface Selection {
  suggestion: AutocompleteSuggestion;
  index: number;
  currentInput: string;
}

interface TerminalMemory {
  favouritePasswordRefLocalId?: number | null;
  /** The connection on which activation was offered. */
  offeredConnectionId?: string;
}

const memories = new WeakMap<TerminalMediator, TerminalMemory>();

/** What outlasts a popup, which starts anew whenever its terminal moves to another tab or pane. */
export function memoryOf(mediator: TerminalMediator): TerminalMemory {
  if (!memories.has(mediator)) memories.set(mediator, {});
  return memories.get(mediator)!;
}
