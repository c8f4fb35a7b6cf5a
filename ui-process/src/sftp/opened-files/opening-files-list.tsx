import { shallowEqual, useSelector } from "react-redux";
import { fileExtensionOf } from "#shared/files/file-entry.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { useViewState } from "../../base/events/view-state.ts";
import { Button } from "../../kit/index.ts";
import { baseName } from "../file-texts.ts";
import type { SftpPanel } from "../panel/sftp-panel.ts";
import { ProgressList } from "../transfers/progress-list.tsx";
import { ProgressListItem } from "../transfers/progress-list-item.tsx";
import { TransferProgressItem } from "../transfers/transfer-progress-item.tsx";
import type { Transfers } from "../transfers/transfers.ts";

/** The files of a panel that are on their way to an application. */
export function OpeningFilesList({ panel, transfers }: { panel: SftpPanel; transfers: Transfers }) {
  const { opener, edits } = panel;
  const { failedFilesOpening } = useViewState(opener.state);
  const downloads = useSelector(
    (state: UiState) => state.transferStreams.filter(({ id }) => edits.isDownloading(id)),
    shallowEqual,
  );
  if (downloads.length + failedFilesOpening.length === 0) return null;
  return (
    <ProgressList label="Opening files">
      {downloads.map((row) => (
        <TransferProgressItem key={row.id} row={row} transfers={transfers} />
      ))}
      {failedFilesOpening.map((failure) => (
        <ProgressListItem
          key={failure.filePath}
          name={failure.filePath.split("/").at(-1)!}
          extension={fileExtensionOf(failure.filePath).toLowerCase()}
          endAdornment={
            <>
              <b>{baseName(failure.appPath)}</b> not found
            </>
          }
          actions={
            <>
              <Button size="medium" color="accent" onClick={() => opener.chooseAnotherApp(failure)}>
                Choose App
              </Button>
              <Button size="medium" onClick={() => opener.openInDefaultApp(failure)}>
                Open default
              </Button>
            </>
          }
        />
      ))}
    </ProgressList>
  );
}
