/*
 * Brings one session log to the point where it can be opened, and shows how far that has come. An
 * effect sends a chain of requests through the window's workflows, and sends it anew when the file
 * name or the history entry changes. The chain writes its progress to local state, from which the
 * row is drawn. A second effect turns the two final states into the parent's callbacks.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { dispatchRequest } from "#shared/actions/requests.ts";
import {
  downloadSessionLog,
  replaceDamagedSessionLog,
  validateSessionLogFileExists,
} from "#shared/state/history.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { WarningCircleIcon } from "../kit/icons/interface-icons.tsx";
import { CircularProgress } from "../kit/layout/circular-progress.tsx";

interface SessionLogFetchingStatusProps {
  historyLocalId: number;
  fileName: string;
  onFetchingComplete(): void;
  onFetchingFailed(): void;
}

const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    height: "100%",
    fontSize: 14,
  },
  error: { width: 18, height: 18, color: "var(--red)" },
});

/** Makes sure that a log's file is on this device and whole, and downloads it if it is not. */
export function SessionLogFetchingStatus(props: SessionLogFetchingStatusProps) {
  const { historyLocalId, fileName } = props;
  const { classes } = useStyles();
  const runner = useWorkflows();
  const [status, setStatus] = useState<"checking" | "fetching" | "complete" | "error">("checking");
  // As effect events, the callbacks are the newest ones without being dependencies, so a parent
  // that passes new functions on a render does not get the same end reported again.
  const onComplete = useEffectEvent(props.onFetchingComplete);
  const onFailed = useEffectEvent(props.onFetchingFailed);

  // Both handlers belong to one `then`, so only a failed check of the file leads to the download.
  // If the replacement of a damaged file fails, that goes straight to "error". The status stays
  // "checking" during a replacement.
  useEffect(() => {
    dispatchRequest(runner, validateSessionLogFileExists, fileName)
      .then(
        () => dispatchRequest(runner, replaceDamagedSessionLog, historyLocalId),
        () => {
          setStatus("fetching");
          return dispatchRequest(runner, downloadSessionLog, historyLocalId);
        },
      )
      .then(
        () => setStatus("complete"),
        () => setStatus("error"),
      );
  }, [runner, fileName, historyLocalId]);
  useEffect(() => {
    if (status === "complete") onComplete();
    else if (status === "error") onFailed();
  }, [status]);

  if (status === "complete") return null;
  return (
    <div role="status" aria-label="Session log fetching" className={classes.row}>
      {status === "error" ? (
        <WarningCircleIcon className={classes.error} />
      ) : (
        <CircularProgress aria-hidden />
      )}
      {status === "error" ? "The log could not be downloaded." : status}
    </div>
  );
}
