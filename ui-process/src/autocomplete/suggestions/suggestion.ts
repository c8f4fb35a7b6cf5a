import type { Names } from "#shared/terminal/completion-spec.ts";

/** In the order in which the popup lists them. */
export const suggestionKinds = [
  "password",
  "subcommand",
  "argument",
  "folder",
  "filepath",
  "symlink",
  "option",
  "snippet",
  "history",
  "aicommand",
] as const;

export type SuggestionKind = (typeof suggestionKinds)[number];

export const pathKinds = ["folder", "filepath", "symlink"] as const;

export type ActionName = "add-identity" | "generate-command" | "retry" | "error-retry" | "error" | "activate";

export interface AutocompleteSuggestion {
  /** Rows of the types "prompt" and "action" are shown, but never searched. */
  type: SuggestionKind | "prompt" | "action";
  name: Names;
  /** Shown beside the list while the row is active. */
  description?: string;
  /** Shown dimmed after the name. */
  shortDescription?: string;
  /** By default the name; of several, the one that the user has begun to type. */
  insertValue?: string;
  /** "append" completes the last word, "replace" takes the place of the whole line. */
  insertionMode?: "append" | "replace";
  /** Choosing the row runs something. */
  executable?: boolean;
  meta?: SuggestionMeta;
}

interface SuggestionMeta {
  /** The local id of a password's identity, or of a snippet. */
  refLocalId?: number | null;
  // Of a password
  username?: string;
  icon?: string;
  priority?: number;
  /** How often a past command was run. */
  rating?: number;
  // Of a generated command
  id?: number;
  riskLevel?: string;
  executionCounter?: number;
  /** Of an action. */
  name?: ActionName;
}

/** The first and the last position of a stretch of text. */
export type MatchRange = readonly [start: number, end: number];

export interface TextMatch {
  key: "name" | "description";
  /** The text in which the query was found; of several names, the one that matched. */
  value: string;
  indices: MatchRange[];
}

export interface SuggestionMatch {
  item: AutocompleteSuggestion;
  matches?: TextMatch[];
}

export interface SuggestionQuery {
  /** The word at the cursor, without its quotes. */
  lastWord?: string;
  /** The whole line. */
  sentence: string;
}

export const aliasesOf = ({ name }: { name: Names }): string[] => (typeof name === "string" ? [name] : name);
