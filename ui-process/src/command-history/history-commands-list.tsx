import { useMemo } from "react";
import { useDispatch } from "react-redux";
import { setSnippet } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { HistoryCommandFields } from "#shared/records/history-command.ts";
import { Snippet, type SnippetFields } from "#shared/records/snippet.ts";
import { noticingFailure } from "../base/snacks/failure-notice.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { VirtualRows } from "../lists/index.ts";
import { newSnippetCreated } from "../sessions/snippet-analytics.ts";
import { HistoryCommandItem } from "./history-command-item.tsx";

interface HistoryCommandsListProps {
  commands: readonly HistoryCommandFields[];
  /** For analytics. */
  snippetCreationSource: string;
  onPaste?: (command: HistoryCommandFields) => void;
  onSnippetSaved?: (snippet: SnippetFields) => void;
}

const scriptOf = ({ script }: HistoryCommandFields) => script;
const timeOf = ({ completed_at }: HistoryCommandFields) => completed_at?.getTime() ?? 0;

/** Past commands: those that were run here, the latest first, and then the imported ones in their order. */
export function HistoryCommandsList({
  commands,
  snippetCreationSource,
  onPaste,
  onSnippetSaved,
}: HistoryCommandsListProps) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const rows = useMemo(() => commands.toSorted((a, b) => timeOf(b) - timeOf(a)), [commands]);

  async function saveAsSnippet(script: string, label: string): Promise<boolean> {
    const request = dispatchRequest(runner, setSnippet, new Snippet({ script, label }));
    const saved = await noticingFailure(runner, "The snippet was not saved", request);
    if (!saved) return false;
    dispatch(newSnippetCreated(saved, snippetCreationSource));
    onSnippetSaved?.(saved);
    return true;
  }

  return (
    <VirtualRows label="Commands" rows={rows} keyOf={scriptOf} rowHeight={42}>
      {(command) => (
        <HistoryCommandItem
          script={command.script}
          onPaste={onPaste && (() => onPaste(command))}
          onSave={(label) => saveAsSnippet(command.script, label)}
        />
      )}
    </VirtualRows>
  );
}
