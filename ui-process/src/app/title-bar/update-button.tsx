/*
 * Shows an update button that fades in and out with the readiness of an update, and restarts the
 * app into it when pressed. The tooltip follows the store by itself: it shows progress while the
 * new version is downloading, and otherwise the version with a link to the changelog. Both buttons
 * dispatch an analytics event before they act.
 */
import Fade from "@mui/material/Fade";
import LinearProgress from "@mui/material/LinearProgress";
import { useDispatch, useSelector } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import {
  isUpdateDownloadingSelector,
  isUpdateInProgressSelector,
  isUpdateReadySelector,
  updateDownloadProgressSelector,
  updateVersionSelector,
} from "#shared/state/app-update-selectors.ts";
import { redirectToChangelog } from "../../base/desktop/external-links.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Tooltip } from "../../kit/popups/tooltip.tsx";
import { noDrag } from "../../kit/shared-rules.ts";

/**
 * The link is a real button stripped of its looks, so it can be reached and pressed by keyboard.
 * The pill spreads noDrag last, so that its rules win over the ones before it.
 */
const useStyles = defineStyles()({
  pill: { display: "flex", flexShrink: 0, ...noDrag },
  button: { borderRadius: "var(--corner-radius-full)" },
  progress: { marginTop: 10, borderRadius: 2 },
  link: {
    padding: 0,
    border: "none",
    background: "none",
    color: "var(--text-accent)",
    cursor: "pointer",
    font: "inherit",
  },
});

/** Offers to restart into a new version, once there is one. */
export function AppUpdateButton() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // This drives the Fade instead of an early return. When it turns false the content first fades
  // out, and only then does unmountOnExit remove it.
  const isVisible = useSelector(isUpdateReadySelector);
  // Once the store says that the update is in progress, the button can't ask for a second restart.
  const isDisabled = useSelector(isUpdateInProgressSelector);
  const restart = () => {
    // Actions and calls go over one link in order, so main has the event before it restarts.
    dispatch(analytics("updateButtonPressed"));
    void loadFromBridge(WINDOWS_MODULE).restartAndUpdate();
  };
  return (
    <Fade in={isVisible} unmountOnExit>
      <div className={classes.pill}>
        <Tooltip title={<UpdateExplanation />} placement="bottom-end" leaveDelay={300} describeChild>
          {/* A disabled button gets no pointer events, and would show no tooltip. */}
          <span className={classes.pill}>
            <Button
              size="small"
              color="accent"
              className={classes.button}
              disabled={isDisabled}
              onClick={restart}
            >
              Update
            </Button>
          </span>
        </Tooltip>
      </div>
    </Fade>
  );
}

function UpdateExplanation() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const version = useSelector(updateVersionSelector);
  const progress = useSelector(updateDownloadProgressSelector);
  // This hook may stand in a condition because it runs on every render; no hook may be added below
  // it, where the early return would skip it.
  if (useSelector(isUpdateDownloadingSelector)) {
    return (
      <>
        The update will be available after
        <br />
        the new version {version} is downloaded.
        <LinearProgress variant="determinate" value={progress} className={classes.progress} />
      </>
    );
  }
  const openChangelog = () => {
    dispatch(analytics("changelogButtonPressed"));
    void redirectToChangelog();
  };
  return (
    <>
      Restart and update to version {version}
      <br />
      Read the{" "}
      <button type="button" className={classes.link} onClick={openChangelog}>
        Changelog
      </button>{" "}
      for release notes
    </>
  );
}
