import { useEffect, useRef } from "react";
import { useSelector } from "react-redux";
import { deleteHistoryCommands } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { historyCommandsSelector } from "#shared/state/entity-selectors.ts";
import { noticingFailure } from "../base/snacks/failure-notice.ts";
import { FormPanel } from "../forms/index.ts";
import { useWindowStore } from "../forms/saving/use-window-store.ts";
import { defineStyles, TimeIcon, TrashIcon } from "../kit/index.ts";
import { EmptyListScreen } from "../lists/index.ts";
import { showVaultOf } from "../vaults/index.ts";
import { HistoryCommandsList } from "./history-commands-list.tsx";

const useStyles = defineStyles()({
  // The list scrolls by itself, from edge to edge of the panel.
  body: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0, margin: -10, outline: "none" },
});

/** The commands of all terminals, from which the user makes snippets. */
export function ShellHistoryScreen({ onClose }: { onClose: () => unknown }) {
  const { classes } = useStyles();
  const { store, runner } = useWindowStore();
  const commands = useSelector(historyCommandsSelector);
  const body = useRef<HTMLDivElement>(null);
  // The panel has no field that would bring Escape to it.
  useEffect(() => body.current?.focus({ preventScroll: true }), []);

  const deleteAll = {
    name: "Delete All",
    icon: <TrashIcon style={{ color: "var(--universal-danger)" }} />,
    disabled: commands.length === 0,
    handler: () =>
      void noticingFailure(
        runner,
        "The history was not deleted",
        dispatchRequest(runner, deleteHistoryCommands, undefined),
      ),
  };
  return (
    <FormPanel title="Shell History" menuItems={[deleteAll]} onClose={onClose}>
      <div ref={body} tabIndex={-1} className={classes.body}>
        {commands.length > 0 ? (
          <HistoryCommandsList
            commands={commands}
            snippetCreationSource="Global Commands History Screen"
            onSnippetSaved={(snippet) => showVaultOf(store, snippet)}
          />
        ) : (
          <EmptyListScreen
            isCompactView
            icon={TimeIcon}
            title="No commands yet"
            text="The commands that you run appear here, ready to be saved as snippets."
          />
        )}
      </div>
    </FormPanel>
  );
}
