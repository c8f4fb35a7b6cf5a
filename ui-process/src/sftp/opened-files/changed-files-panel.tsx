import { useEffect, useState } from "react";
import { shallowEqual, useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { Button, DownArrowIcon, defineStyles, IconButton, Tooltip, WarningIcon } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { dateText, sizeText } from "../file-texts.ts";
import type { SftpPanel } from "../panel/sftp-panel.ts";
import { ProgressList } from "../transfers/progress-list.tsx";
import { PROGRESS_ROW_HEIGHT, ProgressListItem } from "../transfers/progress-list-item.tsx";
import { TransferProgressItem } from "../transfers/transfer-progress-item.tsx";
import { hasFailed, type TransferRow, transferStreamsSelector } from "../transfers/transfer-rows.ts";
import type { Transfers } from "../transfers/transfers.ts";
import { type ChangedSftpFile, changedFilesOfPanelSelector } from "./changed-files-state.ts";

const useStyles = defineStyles()({
  header: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 8,
    height: PROGRESS_ROW_HEIGHT,
    padding: "0 12px 0 20px",
    borderTop: "1px solid var(--border-light)",
    background: "var(--surface-high)",
    boxSizing: "border-box",
    color: "var(--text-primary)",
    fontSize: 14,
  },
  title: { fontWeight: 500, ...ellipsis },
  warning: { display: "flex", color: "var(--universal-danger)" },
  spacer: { flex: 1 },
  running: { color: "var(--text-secondary)", whiteSpace: "nowrap" },
  turned: { rotate: "180deg" },
});

interface ChangedFilesProps {
  panel: SftpPanel;
  transfers: Transfers;
}

/** The bar of a panel's edited files, which wait to be uploaded. */
export function ChangedFilesPanel(props: ChangedFilesProps) {
  const files = useSelector(
    (state: UiState) => changedFilesOfPanelSelector(state, props.panel.id),
    shallowEqual,
  );
  return files.length > 0 && <ChangedFiles {...props} files={files} />;
}

function ChangedFiles({ panel, transfers, files }: ChangedFilesProps & { files: ChangedSftpFile[] }) {
  const dispatch = useDispatch();
  const rows = useSelector(transferStreamsSelector);
  const [isOpen, setOpen] = useState(true);
  useEffect(() => void dispatch(analytics("sftpModifiedFilesBarShown")), [dispatch]);

  const uploadOf = ({ tempDirectoryPath }: ChangedSftpFile) =>
    rows.find(({ source }) => source.path === tempDirectoryPath);
  const hasNamesake = ({ file }: ChangedSftpFile) =>
    files.filter(({ file: { filename } }) => filename === file.filename).length > 1;
  const upload = (chosen: ChangedSftpFile[]) => {
    dispatch(analytics("sftpUploadFileButtonPressed"));
    for (const { tempDirectoryPath } of chosen) panel.edits.upload(tempDirectoryPath);
  };
  const discard = (chosen: ChangedSftpFile[]) => {
    dispatch(analytics("sftpDiscardFileButtonPressed"));
    void panel.edits.discard(chosen.map(({ tempDirectoryPath }) => tempDirectoryPath));
  };

  return (
    <>
      {files.length > 1 && (
        <ChangedFilesHeader
          count={files.length}
          uploads={files.flatMap((changed) => uploadOf(changed) ?? [])}
          isOpen={isOpen}
          onToggle={() => setOpen(!isOpen)}
          onUpload={() => upload(files)}
          onDiscard={() => discard(files)}
        />
      )}
      {(isOpen || files.length === 1) && (
        <ProgressList label="Changed files">
          {files.map((changed) => {
            const { tempDirectoryPath: key, file, folder } = changed;
            const row = uploadOf(changed);
            const onDiscard = () => discard([changed]);
            return row ? (
              <TransferProgressItem key={key} row={row} transfers={transfers} onDiscard={onDiscard} />
            ) : (
              <ChangedFileItem
                key={key}
                file={file}
                folder={hasNamesake(changed) ? folder : undefined}
                onUpload={() => upload([changed])}
                onDiscard={onDiscard}
              />
            );
          })}
        </ProgressList>
      )}
    </>
  );
}

interface Commands {
  onUpload: () => void;
  onDiscard: () => void;
}

interface ChangedFileItemProps extends Commands, Pick<ChangedSftpFile, "file"> {
  /** Tells it from another one of the same name. */
  folder?: string;
}

function ChangedFileItem({ file, folder, onUpload, onDiscard }: ChangedFileItemProps) {
  return (
    <ProgressListItem
      name={file.filename}
      extension={file.extension}
      fileInfo={[sizeText(file.attrs.size), folder].filter(Boolean).join(", ")}
      modifiedDate={dateText(file.attrs.mtime)}
      actions={
        <>
          <Button size="medium" color="accent" onClick={onUpload}>
            UPLOAD
          </Button>
          <Button size="medium" onClick={onDiscard}>
            Discard
          </Button>
        </>
      }
    />
  );
}

interface HeaderProps extends Commands {
  count: number;
  uploads: TransferRow[];
  isOpen: boolean;
  onToggle: () => void;
}

function ChangedFilesHeader({ count, uploads, isOpen, onToggle, onUpload, onDiscard }: HeaderProps) {
  const { classes, cx } = useStyles();
  const failed = uploads.filter(hasFailed).length;
  const running = uploads.length - failed;
  return (
    <div className={classes.header}>
      <span className={classes.title}>{count} opened files were changed</span>
      {failed > 0 && (
        <Tooltip
          placement="top"
          title={`${failed} error ${failed === 1 ? "has" : "have"} occurred while uploading files`}
        >
          <span role="img" className={classes.warning}>
            <WarningIcon />
          </span>
        </Tooltip>
      )}
      <span className={classes.spacer} />
      {running > 0 ? (
        <span className={classes.running}>Uploading: {running}</span>
      ) : (
        <Button size="medium" variant="ghost" color="accent" onClick={onUpload}>
          UPLOAD ALL
        </Button>
      )}
      <Button size="medium" variant="ghost" color="regularLight" onClick={onDiscard}>
        DISCARD ALL
      </Button>
      <IconButton size="medium" aria-label="List of changed files" aria-expanded={isOpen} onClick={onToggle}>
        <DownArrowIcon className={cx(!isOpen && classes.turned)} />
      </IconButton>
    </div>
  );
}
