import { createLocalAction } from "#shared/actions/create-action.ts";

/** One step of a search in the window's active terminal. */
export interface SearchStep {
  windowId: number;
  query: {
    criteria: string;
    /** `incremental` while the user types: a match that still fits stays. */
    options?: { incremental: true };
  };
}

export const findNextMatch = createLocalAction<SearchStep>("FIND_NEXT_MATCH");
export const findPrevMatch = createLocalAction<SearchStep>("FIND_PREV_MATCH");
export const terminalSearchExecuted = createLocalAction("TERMINAL_SEARCH_EXECUTED");
/** The user has finished searching, so the terminal takes the focus back. */
export const exitFromSearch = createLocalAction("EXIT_FROM_SEARCH");
