import { useMemo, useState } from "react";
import { useSelector } from "react-redux";
import type { HistoryCommandFields } from "#shared/records/history-command.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectShellHistoryImportEnabled } from "#shared/state/terminal-settings.ts";
import { selectTerminalHistory } from "#shared/state/terminals-selectors.ts";
import { HistoryCommandsList } from "../../command-history/history-commands-list.tsx";
import { CircularProgress, EmptyScreenWrapper, TimeIcon } from "../../kit/index.ts";
import { EmptyListScreen, filterBySearch } from "../../lists/index.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { SearchInput } from "../../terminal/search/search-input.tsx";
import { NoResults, PanelBar } from "../panel-parts.tsx";
import { TopThreeCommandsHint } from "./top-three-commands-hint.tsx";

const getFilteredLocalHistoryCommands = (commands: readonly HistoryCommandFields[], search: string) =>
  commands.filter(({ script }) => filterBySearch(search, script));

/** The past commands of a terminal's shell, to paste or to save as snippets. */
export function CommandsHistoryPanel({
  mediator,
  onSnippetSaved,
}: {
  mediator: TerminalMediator;
  onSnippetSaved: () => void;
}) {
  const isImportEnabled = useSelector(selectShellHistoryImportEnabled);
  const history = useSelector((state: RootState) => selectTerminalHistory(state, mediator.id));
  const [search, setSearch] = useState("");
  const found = useMemo(
    () => getFilteredLocalHistoryCommands(history?.commands ?? [], search),
    [history, search],
  );

  function paste({ script }: HistoryCommandFields): void {
    // Typed, a line break would run a command, and a tab would complete one.
    if (/[\n\t]/.test(script)) mediator.pasteSnippet(script);
    else {
      mediator.terminalApi.focus();
      mediator.terminalApi.type(script);
    }
  }

  if (!history) {
    return (
      <EmptyScreenWrapper>
        <CircularProgress size={19} />
      </EmptyScreenWrapper>
    );
  }
  if (history.commands.length === 0) {
    const hint = isImportEnabled ? "" : ' "Import shell history" in the Terminal settings adds earlier ones.';
    return <NoHistory text={`The commands that you run appear here.${hint}`} />;
  }
  return (
    <>
      <PanelBar>
        <SearchInput search={search} onChange={(change) => setSearch(change.search)} />
      </PanelBar>
      <TopThreeCommandsHint commands={history.commands} />
      {found.length > 0 ? (
        <HistoryCommandsList
          commands={found}
          snippetCreationSource="Terminal Commands History Screen"
          onPaste={paste}
          onSnippetSaved={onSnippetSaved}
        />
      ) : (
        <NoResults />
      )}
    </>
  );
}

function NoHistory({ text }: { text: string }) {
  return <EmptyListScreen isCompactView icon={TimeIcon} title="No history" text={text} />;
}
