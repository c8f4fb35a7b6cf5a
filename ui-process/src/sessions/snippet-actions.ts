import { createLocalAction } from "#shared/actions/create-action.ts";
import type { SnippetFields } from "#shared/records/snippet.ts";

/** Types a snippet into one terminal, and has the shell run it if that is asked for. */
export const runSnippet = createLocalAction<{
  snippet: SnippetFields;
  runImmediately: boolean;
  /** The terminal's id. */
  mediatorId: string;
}>("RUN_SNIPPET");

/** "Run in all tabs": runs a snippet in every connected terminal of the window. */
export const runSnippetInActiveTerminals = createLocalAction<SnippetFields>(
  "RUN_SNIPPET_IN_ACTIVE_TERMINALS",
);

/** Mark the start and the end of the moment in which a view may show that a snippet has run in all tabs. */
export const activateSnippetRunAnimation = createLocalAction("ACTIVATE_SNIPPET_RUN_ANIMATION");
export const hideSnippetRunAnimation = createLocalAction("HIDE_SNIPPET_RUN_ANIMATION");
