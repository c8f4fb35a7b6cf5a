import { useSelector } from "react-redux";
import { useViewState } from "../../base/events/view-state.ts";
import { Button } from "../../kit/index.ts";
import type { FileManager } from "../file-manager.ts";
import { ProgressList } from "./progress-list.tsx";
import { ProgressListItem } from "./progress-list-item.tsx";
import { TransferProgressItem } from "./transfer-progress-item.tsx";
import { transfersBetweenSessionsSelector } from "./transfer-rows.ts";

/** The copies below the two panels. */
export function RunningTransfers({ manager }: { manager: FileManager }) {
  const rows = useSelector(transfersBetweenSessionsSelector);
  const { preparedCopies } = useViewState(manager.state);
  if (rows.length + preparedCopies.length === 0) return null;
  return (
    <ProgressList label="Transfers">
      {rows.map((row) => (
        <TransferProgressItem key={row.id} row={row} transfers={manager.transfers} />
      ))}
      {preparedCopies.map(({ id, name, extension, giveUp }) => (
        <ProgressListItem
          key={id}
          {...{ name, extension }}
          fileInfo="Preparing…"
          percentage="unknown"
          actions={
            <Button size="medium" onClick={giveUp}>
              Discard
            </Button>
          }
        />
      ))}
    </ProgressList>
  );
}
