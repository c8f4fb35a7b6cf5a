import { type ComponentPropsWithoutRef, memo } from "react";
import { defineStyles } from "../kit/define-styles.ts";
import { ExternalLinkIcon } from "../kit/icons/interface-icons.tsx";
import { Typography } from "../kit/text/typography.tsx";
import { useIsCompactFlow } from "./compact.ts";
import { ConnectionLogView } from "./connection-log-view.tsx";
import { useContinueKey } from "./controls/use-continue-key.ts";
import { ActionBar, CloseButton, FlowButton } from "./pages/page-layout.tsx";

interface ConnectionFailedPanelProps extends ComponentPropsWithoutRef<"section"> {
  isTabActive: boolean;
  isConnectionError: boolean;
  isHostEditable: boolean;
  connectionLogs: readonly string[];
  onClose: () => void;
  onStartOver: () => void;
  onToggleEditHost?: () => void;
  onEditSftpHost?: () => void;
  shouldShowIntegrate: boolean;
  onIntegrateKeyloom: () => void;
}

const useStyles = defineStyles()({
  panel: { display: "flex", flexDirection: "column", gap: 15, minHeight: 0, animation: "kit-fade-in 300ms" },
  log: { maxHeight: 360 },
});

/** The connection log and, after a failure, the actions that the user can take. */
export const ConnectionFailedPanel = memo(function ConnectionFailedPanel({
  isTabActive,
  isConnectionError,
  isHostEditable,
  connectionLogs,
  onClose,
  onStartOver,
  onToggleEditHost,
  onEditSftpHost,
  shouldShowIntegrate,
  onIntegrateKeyloom,
  ...rootProps
}: ConnectionFailedPanelProps) {
  const { classes } = useStyles();
  const isCompact = useIsCompactFlow();
  const editHost = onEditSftpHost ?? (isHostEditable && isConnectionError ? onToggleEditHost : undefined);
  // The panel also shows the log of a running attempt, which Enter must not end.
  useContinueKey(isTabActive && isConnectionError && !shouldShowIntegrate, onStartOver);
  return (
    <section {...rootProps} className={classes.panel}>
      {isConnectionError && (
        <Typography bold color="error">
          Connection failed with connection log:
        </Typography>
      )}
      <ConnectionLogView
        logs={connectionLogs}
        showDocumentationFooter={isConnectionError}
        className={classes.log}
      />
      <ActionBar
        left={
          <>
            <CloseButton onClose={onClose} />
            {editHost && <FlowButton onClick={editHost}>Edit host</FlowButton>}
          </>
        }
        right={
          shouldShowIntegrate ? (
            <FlowButton
              color="accent"
              onClick={onIntegrateKeyloom}
              rightIcon={isCompact ? undefined : <ExternalLinkIcon width={14} height={14} />}
            >
              Integrate
            </FlowButton>
          ) : (
            <FlowButton color="accent" onClick={onStartOver}>
              Start over
            </FlowButton>
          )
        }
      />
    </section>
  );
});
