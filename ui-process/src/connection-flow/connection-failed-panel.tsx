import { memo } from "react";
import { defineStyles } from "../kit/define-styles.ts";
import { ExternalLinkIcon } from "../kit/icons/interface-icons.tsx";
import { Typography } from "../kit/text/typography.tsx";
import { useIsCompactFlow } from "./compact.ts";
import { ConnectionLogView } from "./connection-log-view.tsx";
import { useContinueKey } from "./controls/use-continue-key.ts";
import { ActionBar, CloseButton, FlowButton } from "./pages/page-layout.tsx";

interface ConnectionFailedPanelProps {
  isTabActive: boolean;
  isConnectionError: boolean;
  connectionLogs: readonly string[];
  onClose: () => void;
  onStartOver: () => void;
  onEditHost?: () => void;
  /** What helps instead of starting over. */
  onIntegrateKeyloom?: () => void;
}

const useStyles = defineStyles()({
  panel: { display: "flex", flexDirection: "column", gap: 15, minHeight: 0, animation: "kit-fade-in 300ms" },
  log: { maxHeight: 360 },
});

/** The connection log and, after a failure, the actions that the user can take. */
export const ConnectionFailedPanel = memo(function ConnectionFailedPanel({
  isTabActive,
  isConnectionError,
  connectionLogs,
  onClose,
  onStartOver,
  onEditHost,
  onIntegrateKeyloom,
}: ConnectionFailedPanelProps) {
  const { classes } = useStyles();
  const isCompact = useIsCompactFlow();
  // The panel also shows the log of a running attempt, which Enter must not end.
  useContinueKey(isTabActive && isConnectionError && !onIntegrateKeyloom, onStartOver);
  return (
    <section className={classes.panel}>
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
            {onEditHost && <FlowButton onClick={onEditHost}>Edit host</FlowButton>}
          </>
        }
        right={
          onIntegrateKeyloom ? (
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
