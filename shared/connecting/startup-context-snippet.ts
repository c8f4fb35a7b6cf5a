import type { Init } from "../records/base-entity.ts";
import { firstLineWithRegularCharacters, Snippet, type SnippetFields } from "../records/snippet.ts";

export interface StartupContextSnippetFields extends SnippetFields {
  /** The snippet comes from a workspace template, or is being run on several hosts at once. */
  snippetOrigin: "persistedInTemplate" | "snippetMultiExecution";
  /** The text to run in place of the snippet's own. */
  startupScript: string | null;
  /** Where the session should start. */
  startupDirectory: string | null;
}

/** The startup snippet that a workspace terminal brings into its connection. */
export class StartupContextSnippet extends Snippet {
  snippetOrigin: StartupContextSnippetFields["snippetOrigin"];
  startupScript: string | null;
  startupDirectory: string | null;

  constructor(fields: Init<StartupContextSnippetFields>) {
    super(fields);
    this.snippetOrigin = fields.snippetOrigin ?? "persistedInTemplate";
    this.startupScript = fields.startupScript ?? null;
    this.startupDirectory = fields.startupDirectory ?? null;
  }

  requiresShellIntegration(): boolean {
    return this.snippetOrigin !== "snippetMultiExecution";
  }

  override get displayLabel(): string {
    return firstLineWithRegularCharacters(this.startupScript ?? this.script);
  }
}
