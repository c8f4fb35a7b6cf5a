import { createSelector, lruMemoize } from "@reduxjs/toolkit";
import type { Connection } from "#shared/connecting/connection.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { allSnippetsSelector, historyCommandsSelector } from "#shared/state/entity-selectors.ts";
import { hasControlCharacter, isTypeableCommand } from "#shared/terminal/control-characters.ts";
import type { AutocompleteSuggestion } from "./suggestion.ts";

const FAVOURITE_PRIORITY = 2;
const CURRENT_IDENTITY_PRIORITY = 1;

/** Only the latest result is kept: the lists are long, and change with every command that is run. */
const latestOnly = { memoize: lruMemoize, argsMemoize: lruMemoize };

const snippetsToSuggestions = (snippets: Snippet[]): AutocompleteSuggestion[] =>
  snippets.map(({ displayLabel, script, local_id }) => ({
    type: "snippet",
    name: displayLabel,
    description: script,
    insertValue: script,
    insertionMode: "replace",
    executable: true,
    meta: { refLocalId: local_id },
  }));

export const selectSnippetSuggestions = createSelector(
  allSnippetsSelector,
  snippetsToSuggestions,
  latestOnly,
);

/** A host reports what was run on it, and may have put keys into that. */
export const selectHistorySuggestions = createSelector(
  historyCommandsSelector,
  (commands): AutocompleteSuggestion[] =>
    commands
      .filter(({ script }) => isTypeableCommand(script))
      .map(({ script, rating }) => ({
        type: "history",
        name: script,
        insertionMode: "replace",
        meta: { rating },
      })),
  latestOnly,
);

/** Commands of the history that can be put into a line by keys alone. */
export const selectKeyableHistorySuggestions = createSelector(
  selectHistorySuggestions,
  (suggestions) => suggestions.filter(({ name }) => !hasControlCharacter(String(name))),
  latestOnly,
);

/** The passwords of the keychain and of the connection's own identity. The one that was last chosen comes first. */
export function passwordsToSuggestions(
  keychain: Identity[],
  connection: Connection | undefined,
  favouriteLocalId: number | null | undefined,
): AutocompleteSuggestion[] {
  const host = connection?.host;
  const own = host?.getMergedConfigFor(connection?.protocol)?.identity;
  const current = keychain.find(({ local_id }) => local_id === own?.local_id) ?? own;
  const identities = new Set(current ? [...keychain, current] : keychain);
  return [...identities].flatMap((identity): AutocompleteSuggestion[] => {
    const { label, local_id, username, password } = identity;
    // What follows a line break in a password would be run as a command.
    if (!password || hasControlCharacter(password)) return [];
    const isCurrent = identity === current;
    const priority =
      local_id === favouriteLocalId ? FAVOURITE_PRIORITY : isCurrent ? CURRENT_IDENTITY_PRIORITY : 0;
    const icon = isCurrent ? host?.os_name || "host" : undefined;
    return [
      {
        type: "password",
        name: label || username || (isCurrent && host?.displayLabel) || "Password",
        insertValue: password,
        meta: { refLocalId: local_id, username: username ?? "", icon, priority },
      },
    ];
  });
}
