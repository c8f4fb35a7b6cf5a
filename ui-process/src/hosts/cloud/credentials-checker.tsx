/*
 * Tries the credentials against the cloud after a pause in typing and shows the outcome as a
 * status line. The hook owns the state: a change of settings wipes the outcome and starts a timer,
 * which sends the request and keeps the answer only if no newer settings have come since. The
 * component draws what the hook returns.
 */
import { useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { checkCloudCredentials } from "#shared/actions/clouds.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { describeCloud } from "#shared/analytics/cloud.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { failureOf } from "#shared/failure.ts";
import { type AnyCloudConfig, cloudSettingsOf } from "#shared/records/cloud-config.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import {
  CircleCheckIcon,
  CircularProgress,
  defineStyles,
  Typography,
  useDeepEffect,
  WarningCircleIcon,
} from "../../kit/index.ts";

const TYPING_PAUSE_MS = 1000;
/**
 * An error message of 100 characters still stands in the status line. One of 101 moves to a card
 * below, and the line shows the general text instead.
 */
const LONGEST_SHORT_MESSAGE = 100;

type Check = { status: "pending" | "success" } | { status: "error"; errorMessage: string };

const useStyles = defineStyles()({
  checker: {
    display: "flex",
    flexDirection: "column",
    gap: 8,
    overflowWrap: "anywhere",
    "& *": { userSelect: "text" },
  },
  line: { display: "flex", gap: 8, "& > :first-child": { flexShrink: 0, marginTop: 2 } },
  pending: { color: "var(--text-secondary)" },
  success: { color: "var(--text-success)" },
  error: { color: "var(--text-error)" },
  card: {
    padding: 10,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-hover-basic)",
  },
});

const icons = {
  pending: <CircularProgress size={14} aria-hidden />,
  success: <CircleCheckIcon width={14} height={14} />,
  error: <WarningCircleIcon width={14} height={14} />,
};

const texts = {
  pending: "Checking credentials",
  success: "Successfully connected to the cloud",
  error: "Something went wrong",
};

/** Tells whether the cloud accepts the credentials, once the user has stopped typing. */
export function CredentialsChecker({ config }: { config: AnyCloudConfig }) {
  const { classes, cx } = useStyles();
  const check = useCredentialsChecker(config);
  if (!check) return null;
  // Empty for the other states, so that the line falls back to the fixed text. An error that comes
  // without a message does the same.
  const message = check.status === "error" ? check.errorMessage : "";
  const isLong = message.length > LONGEST_SHORT_MESSAGE;
  return (
    <div role="status" className={classes.checker}>
      <div className={cx(classes.line, classes[check.status])}>
        {icons[check.status]}
        <Typography variant="body2" color="inherit">
          {(!isLong && message) || texts[check.status]}
        </Typography>
      </div>
      {isLong && (
        <Typography variant="body2" color="primary" className={classes.card}>
          {message}
        </Typography>
      )}
    </div>
  );
}

/**
 * Gives undefined while the credentials are incomplete and during the pause after an edit, and
 * "pending" from the moment the timer fires.
 */
function useCredentialsChecker(config: AnyCloudConfig): Check | undefined {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const [check, setCheck] = useState<Check>();
  useDeepEffect(() => {
    // An answer, shown or still under way, says nothing about other credentials.
    setCheck(undefined);
    if (!config.isFulfilled()) return;
    // Each run of the effect has its own flag. Clearing the timer stops only a check that has not
    // begun; a request already sent goes on, and the flag makes its late answer count neither on
    // screen nor in analytics.
    let isLatest = true;
    const timer = setTimeout(async () => {
      setCheck({ status: "pending" });
      // A failed request comes back as an answer whose ok is false, so both outcomes pass the same
      // test for lateness below.
      const answer = await attemptAsync(() => dispatchRequest(runner, checkCloudCredentials, config));
      if (!isLatest) return;
      setCheck(
        answer.ok
          ? { status: "success" }
          : { status: "error", errorMessage: failureOf(answer.error).message },
      );
      dispatch(
        analytics("cloudCredentialsChecked", { ...describeCloud(config), success: toYesOrNo(answer.ok) }),
      );
    }, TYPING_PAUSE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [cloudSettingsOf(config)]);
  return check;
}
