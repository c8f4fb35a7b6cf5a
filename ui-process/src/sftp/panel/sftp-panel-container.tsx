import { useDroppable } from "@dnd-kit/core";
import type { DragEvent } from "react";
import { useViewState } from "../../base/events/view-state.ts";
import { NOTICES_ANCHOR } from "../../base/snacks/snack.tsx";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { HostConnectionFlow } from "../../connection-flow/host-connection-flow.tsx";
import { useReturnedFocus } from "../../kit/hooks/use-returned-focus.ts";
import { Button, defineStyles, MessageDialog } from "../../kit/index.ts";
import { EmptyListScreen } from "../../lists/empty-list-screen.tsx";
import { AreaDialog } from "../area-dialog.tsx";
import { SftpIcon } from "../file-icon.tsx";
import type { FileManager } from "../file-manager.ts";
import { ChangedFilesPanel } from "../opened-files/changed-files-panel.tsx";
import { OpeningFilesList } from "../opened-files/opening-files-list.tsx";
import { SftpFileTable } from "../table/sftp-file-table.tsx";
import { DropFilesZone } from "./drop-files-zone.tsx";
import type { SftpPanel } from "./sftp-panel.ts";
import { useIsLoading } from "./use-is-loading.ts";

const SelectHostDialog = loadOnFirstUse(
  async () => (await import("../chooser/select-host-dialog.tsx")).SelectHostDialog,
);

interface SftpPanelContainerProps {
  manager: FileManager;
  panel: SftpPanel;
  onScreen: boolean;
  /** Files of the other panel, or of the desktop, are being dragged. */
  isDragging: boolean;
  isUnderSystemDrag: boolean;
}

const useStyles = defineStyles()({
  panel: {
    position: "relative",
    flex: 1,
    minWidth: 325,
    background: "var(--entity-list-background)",
    isolation: "isolate",
    "&:first-of-type": { borderRight: "1px solid var(--border-basic)" },
  },
  content: { position: "absolute", inset: 0, display: "flex", flexDirection: "column", isolation: "isolate" },
  belowNotices: { anchorName: NOTICES_ANCHOR },
  unconnected: { background: "var(--entity-grid-background)" },
});

const flowAnalytics = { type: "SFTP", connectionOrigin: "SFTP" };

export function SftpPanelContainer({
  manager,
  panel,
  onScreen,
  isDragging,
  isUnderSystemDrag,
}: SftpPanelContainerProps) {
  const { classes, cx } = useStyles();
  const { host, attemptId, isConnecting, browser, isPickingHost, error, connectionError } = useViewState(
    panel.state,
  );
  const isLoading = useIsLoading(browser);
  const showsFlow = isConnecting && host !== null && host !== "localhost";
  const hasDialog = Boolean(error || connectionError);
  useReturnedFocus(isPickingHost);
  const isCovered = showsFlow || isPickingHost || hasDialog;
  const takesDrops = browser !== null && !isLoading && !isCovered;
  const { setNodeRef, isOver } = useDroppable({ id: panel.id, disabled: !takesDrops });

  const onDrop = ({ dataTransfer }: DragEvent) => {
    if (takesDrops) void manager.copyFromDesktop([...dataTransfer.files], panel);
  };

  return (
    <section
      ref={setNodeRef}
      id={panel.id}
      aria-label={panel === manager.left ? "Left panel" : "Right panel"}
      className={classes.panel}
      onDrop={onDrop}
    >
      <div
        inert={isCovered}
        className={cx(classes.content, !browser && host !== "localhost" && classes.unconnected)}
      >
        {browser ? (
          <SftpFileTable manager={manager} panel={panel} browser={browser} />
        ) : (
          <ConnectToHostCard isLoading={isConnecting} onSelectHost={() => panel.pickHost()} />
        )}
        <div className={cx(onScreen && panel === manager.right && classes.belowNotices)}>
          <OpeningFilesList panel={panel} transfers={manager.transfers} />
          <ChangedFilesPanel panel={panel} transfers={manager.transfers} />
        </div>
      </div>
      {takesDrops && isDragging && <DropFilesZone isOver={isOver || isUnderSystemDrag} />}
      {showsFlow && (
        <HostConnectionFlow
          key={attemptId}
          host={host}
          analytics={flowAnalytics}
          isTabActive={onScreen}
          isHostAlwaysEditable
          openSession={panel.openSession}
          onSucceeded={panel.connected}
          onLost={(message) => panel.connectionFailed(attemptId, message)}
          onCancel={panel.cancelConnecting}
        />
      )}
      {isPickingHost && (
        <SelectHostDialog
          onScreen={onScreen}
          onClose={() => panel.state.change({ isPickingHost: false })}
          onConnect={(chosen) => panel.changeHost(chosen)}
          onConnectToLocalhost={() => panel.changeHost("localhost")}
        />
      )}
      {hasDialog && <PanelError panel={panel} error={error} connectionError={connectionError} />}
    </section>
  );
}

function ConnectToHostCard({ isLoading, onSelectHost }: { isLoading: boolean; onSelectHost: () => void }) {
  return (
    <EmptyListScreen
      icon={SftpIcon}
      title="Connect to host"
      text={
        <>
          Start by connecting to a saved host&nbsp;
          <br />
          to manage your files with SFTP.
        </>
      }
      primaryButton={
        <Button color="accent" progress={isLoading} onClick={onSelectHost}>
          Select host
        </Button>
      }
    />
  );
}

function PanelError({
  panel,
  error,
  connectionError,
}: {
  panel: SftpPanel;
  error: string;
  connectionError: string;
}) {
  const dismiss = () => panel.state.change({ error: "", connectionError: "" });
  const reconnect = () => panel.connect();
  return (
    <AreaDialog>
      <MessageDialog
        title={connectionError ? "Connection error" : "Error"}
        titleColor="error"
        text={connectionError ? `${panel.hostName}: ${connectionError}` : error}
        onClose={dismiss}
        onKeyDown={({ key, target, currentTarget }) => {
          if (key === "Escape") dismiss();
          // No button has the focus at first, since the dialog can appear while the user is typing.
          if (key === "Enter" && target === currentTarget) (connectionError ? reconnect : dismiss)();
        }}
        actionButtons={
          connectionError
            ? [
                { label: "Dismiss", onClick: dismiss },
                { label: "Reconnect", color: "accent", onClick: reconnect },
              ]
            : [{ label: "OK", color: "accent", onClick: dismiss }]
        }
      />
    </AreaDialog>
  );
}
