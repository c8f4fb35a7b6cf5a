/*
 * Shows a yellow notice that advises the user to log in on at least two devices. The store alone
 * decides whether it is visible; the component animates it in and out and can be limited in width.
 */
import { useSelector } from "react-redux";
import { keyloomSetupStateSelector } from "#shared/state/keyloom-devices.ts";
import { Collapse, defineStyles, Typography, WarningIcon } from "../../kit/index.ts";

const useStyles = defineStyles()({
  place: { flexShrink: 0, width: "100%" },
  box: { padding: 15, borderRadius: "var(--corner-radius-large)", background: "var(--yellow-a10)" },
  title: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    "& svg": { flexShrink: 0, color: "var(--yellow)" },
  },
});

/** Shows while a single device holds all the passkeys. */
export function WarnAboutKeyloomDeviceCount({ maxWidth }: { maxWidth?: number }) {
  const { classes } = useStyles();
  // The selector is subscribed to, so the notice folds away while the screen is open once the flag
  // drops, and is unmounted after that.
  const { showSetupWarning } = useSelector(keyloomSetupStateSelector);
  return (
    <Collapse in={showSetupWarning} unmountOnExit className={classes.place} style={{ maxWidth }}>
      <div className={classes.box}>
        <Typography bold color="primary" className={classes.title}>
          <WarningIcon />
          It is recommended to use at least two devices
        </Typography>
        <Typography color="secondary">
          Log in on multiple devices to ensure access in case one is lost or stolen.
        </Typography>
      </div>
    </Collapse>
  );
}
