/*
 * Logs in to one host, runs a prepared script over that connection and shows the result on top of
 * the login screen. The connection flow calls runScript once it has a connection, and a throw from
 * there makes the export fail. Success is told to the caller in two steps: onExported at once, so
 * that follow-up work can begin, and onCompleted after the message has been on screen for a while.
 */
import { useEffect, useState } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { Host } from "#shared/records/host.ts";
import { HostConnectionFlow } from "../../connection-flow/host-connection-flow.tsx";
import { CircleCheckIcon, defineStyles, Typography } from "../../kit/index.ts";
import { useServiceProviders } from "../../services/service-providers-context.ts";

const EXPORTED_MS = 2500;

interface KeyExportConnectionProps {
  host: Host;
  script: string;
  /** Called as soon as the script has succeeded. */
  onExported: () => void;
  /** Called when the user has seen that. */
  onCompleted: () => void;
  onCancel: () => void;
}

const useStyles = defineStyles()({
  run: { position: "relative", height: "100%" },
  exported: {
    position: "absolute",
    zIndex: 2,
    inset: 0,
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "center",
    gap: 15,
    background: "var(--main-form-bg)",
    color: "var(--text-success)",
    animation: "kit-fade-in 300ms",
  },
});

/** Logs in to the host, asking for whatever that needs, and runs the script there. */
export function KeyExportConnectionView({
  host,
  script,
  onExported,
  onCompleted,
  onCancel,
}: KeyExportConnectionProps) {
  const { classes } = useStyles();
  const providers = useServiceProviders();
  const [isExported, setExported] = useState(false);
  // Only isExported is a dependency, so a new onCompleted from a later render does not restart the
  // 2.5 seconds. Leaving the screen earlier clears the timer, and onCompleted is then not called.
  useEffect(() => {
    if (!isExported) return;
    const timer = setTimeout(onCompleted, EXPORTED_MS);
    return () => clearTimeout(timer);
  }, [isExported]);

  const runScript = async (attempt: Connection) => {
    const { exitCode, data } = await providers.inProcess.exec(attempt, script);
    // Output that is blank counts as none: status 1 with only a line break gives "The export
    // script has ended with status 1."
    if (exitCode !== 0)
      throw new Error(data.trim() || `The export script has ended with status ${exitCode}.`);
  };
  return (
    <div className={classes.run}>
      <HostConnectionFlow
        host={host}
        analytics={{ type: "Key Export", connectionOrigin: "Key Export" }}
        openSession={runScript}
        hostEditing="nowhere"
        finishStepIcon="chooseKey"
        onSucceeded={() => {
          setExported(true);
          onExported();
        }}
        onCancel={onCancel}
      />
      {isExported && (
        <div className={classes.exported} role="status">
          <CircleCheckIcon width={48} height={48} />
          <Typography variant="h3" bold color="primary">
            Exported
          </Typography>
        </div>
      )}
    </div>
  );
}
