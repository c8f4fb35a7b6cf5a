import { createLocalAction } from "#shared/actions/create-action.ts";
import type { SnippetFields } from "#shared/records/snippet.ts";

/** Types a snippet into one terminal, and has the shell run it if that is asked for. */
export const runSnippet = createLocalAction<{
  snippet: SnippetFields;
  runImmediately: boolean;
  /** The terminal's id. */
  mediatorId: string;
}>("RUN_SNIPPET");

/** Runs a snippet wherever a keystroke of the user would arrive now. */
export const runSnippetInActiveTerminals = createLocalAction<SnippetFields>(
  "RUN_SNIPPET_IN_ACTIVE_TERMINALS",
);
