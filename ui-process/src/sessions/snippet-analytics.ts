import { analytics } from "#shared/actions/analytics.ts";
import { getWorkspaceAnalyticsPropertiesFromConnection } from "#shared/analytics/connection-properties.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { getSnippetPackageId } from "#shared/analytics/names.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { SnippetFields } from "#shared/records/snippet.ts";

interface SnippetRun {
  source: "Startup" | "Snippets Screen" | "Snippets Panel" | "Autocomplete";
  /** Where the snippet ran; nothing when it ran in several terminals. */
  connection?: Connection;
  isInSplitView?: boolean;
}

/** The analytics event for a snippet that has run. */
export function snippetExecuted(
  snippet: SnippetFields,
  { source, connection, isInSplitView = false }: SnippetRun,
) {
  const { id, is_shared, aianalyticsID } = snippet;
  return analytics("snippetExecuted", {
    snippetSource: source,
    isSharedEntity: toYesOrNo(is_shared),
    isExecutedInMultipleTabs: toYesOrNo(!connection),
    isExecutedInSplitView: toYesOrNo(isInSplitView),
    snippetPackageID: getSnippetPackageId(snippet),
    aianalyticsID,
    snippetID: String(id ?? -1),
    predefinedSnippetPackageID: (snippet.package as { analytics_id?: unknown } | null)?.analytics_id,
    ...getWorkspaceAnalyticsPropertiesFromConnection(connection),
  });
}

/** The analytics event for a snippet that was stored for the first time. */
export function newSnippetCreated(snippet: SnippetFields, snippetCreationSource: string) {
  return analytics("newSnippetCreated", {
    isSharedEntity: toYesOrNo(snippet.is_shared),
    snippetLength: snippet.script.length,
    snippetLines: snippet.script.split("\n").length,
    snippetCreationSource,
    createdSnippets: 1,
    aianalyticsID: snippet.aianalyticsID,
    predefinedSnippetPackageID: snippet.package?.analytics_id,
  });
}
