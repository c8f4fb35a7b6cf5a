import { visibleIdentitiesSelector } from "#shared/state/entity-selectors.ts";
import { isUserUnauthorizedSelector, shouldShowShellAssistSelector } from "#shared/state/user.ts";
import { specKinds } from "../specs/strategy.ts";
import { addIdentityOffer } from "../suggestions/fixed-rows.ts";
import { listSuggestions } from "../suggestions/list-suggestions.ts";
import {
  passwordsToSuggestions,
  selectHistorySuggestions,
  selectKeyableHistorySuggestions,
  selectSnippetSuggestions,
} from "../suggestions/record-suggestions.ts";
import type { SuggestionMatch } from "../suggestions/suggestion.ts";
import { type AutocompleteContext, memoryOf } from "./autocomplete-context.ts";

export function getLineRows({
  db,
  getState,
  lastStrategy,
  mediator,
}: AutocompleteContext): SuggestionMatch[] {
  if (!lastStrategy) return [];
  const state = getState();
  // A shell that does not mark pastes would run the lines of a past command as soon as it is chosen.
  const selectHistory = mediator.terminalApi.terminal.modes.bracketedPasteMode
    ? selectHistorySuggestions
    : selectKeyableHistorySuggestions;
  db.sortIn(specKinds, lastStrategy.suggestions)
    .setItems("snippet", selectSnippetSuggestions(state))
    .setItems("history", selectHistory(state));
  // A user without an account is asked to sign in when they take the offer.
  const showShellAssist = isUserUnauthorizedSelector(state) || shouldShowShellAssistSelector(state);
  return listSuggestions(db, lastStrategy, showShellAssist && mediator.isShellReady);
}

export function getPasswordRows({ db, getState, mediator }: AutocompleteContext): SuggestionMatch[] {
  const passwords = passwordsToSuggestions(
    visibleIdentitiesSelector(getState()),
    mediator.currentConnection,
    memoryOf(mediator).favouritePasswordRefLocalId,
  );
  return [
    ...db.setItems("password", passwords).search({ sentence: "" }, { include: ["password"] }),
    addIdentityOffer,
  ];
}
