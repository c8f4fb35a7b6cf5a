/*
 * Draws a device as a row with its icon and name at the start and, at the end, either its state or
 * its kind of biometry. An action, if there is one, shares its place with that status, and the two
 * swap by opacity when the row is pointed at or focused.
 */
import type { ReactNode } from "react";
import type { DeviceRow } from "#shared/state/keyloom-devices.ts";
import { CircularProgress, defineStyles, Typography, WarningIcon } from "../../kit/index.ts";
import { DeviceIcon } from "../../sign-in/parts/device-icon.tsx";
import { Highlighted } from "../parts/keyloom-heading.tsx";
import {
  FaceIcon,
  FingerprintIcon,
  GradientCheckIcon,
  GreyCheckIcon,
  WindowsHelloIcon,
} from "../parts/keyloom-icons.tsx";

interface KeyloomDevicePreviewProps {
  device: DeviceRow;
  /** Shows the kind of biometry in place of the state. */
  showBiometricStatus?: boolean;
  /**
   * Chooses the tick of a row that is "done": the gradient one if set, otherwise the grey one.
   */
  allDevicesHasDoneState?: boolean;
  /** A button that takes the place of the status under the pointer. */
  action?: ReactNode;
}

/**
 * Needs an entry for every `biometryType`, since `BiometryBadge` destructures what it finds here
 * without a check.
 */
const biometryBadges = {
  FACEID: { text: "Face ID", Icon: FaceIcon },
  TOUCHID: { text: "Touch ID", Icon: FingerprintIcon },
  WINHELLO: { text: "Windows Hello", Icon: WindowsHelloIcon },
};

const useStyles = defineStyles<void, "action" | "status">()((_theme, _parameters, classes) => {
  // Besides pointer and keyboard focus, this matches while something in the row is marked
  // `aria-busy`, so a running action stays in view after the pointer has left.
  const whileActing = "&:is(:hover, :focus-within, :has([aria-busy]))";
  // The children of `end` lie in one grid cell, so the swap doesn't shift the row. Opacity keeps
  // the hidden button reachable by keyboard, which `:focus-within` relies on. The status comes
  // later in the markup and lies over the button, so without `pointerEvents: "none"` it would
  // catch the clicks even when transparent.
  return {
    name: { display: "flex", flex: 1, alignItems: "center", gap: 5, minWidth: 0 },
    icon: { display: "grid", flexShrink: 0, placeItems: "center", width: 34, height: 34 },
    row: { display: "flex", alignItems: "center", gap: 10, paddingRight: 8 },
    withAction: {
      [`${whileActing} .${classes.action}`]: { opacity: 1 },
      [`${whileActing} .${classes.status}`]: { opacity: 0 },
    },
    end: { display: "grid", alignItems: "center", justifyItems: "end", "& > *": { gridArea: "1 / 1" } },
    action: { opacity: 0, transition: "opacity 0.1s" },
    status: {
      display: "flex",
      alignItems: "center",
      gap: 8,
      color: "var(--text-secondary)",
      pointerEvents: "none",
      transition: "opacity 0.1s",
    },
  };
});

/**
 * The name is dimmed while the device is "idle", that is, while it still has to be opened. The
 * zero `minWidth` of the class lets a long name shrink to an ellipsis instead of widening the row.
 */
export function DeviceName({ device: { device, state } }: { device: DeviceRow }) {
  const { classes } = useStyles();
  return (
    <Typography color={state === "idle" ? "secondary" : "main"} className={classes.name}>
      <span className={classes.icon}>
        <DeviceIcon deviceType={device.mobile_type} width={20} height={20} />
      </span>
      <Typography ellipsis>{device.name}</Typography>
    </Typography>
  );
}

export function KeyloomDevicePreview({
  device,
  showBiometricStatus,
  allDevicesHasDoneState,
  action,
}: KeyloomDevicePreviewProps) {
  // The swap class is added only if there is an action; otherwise pointing at the row would fade
  // the status and reveal nothing.
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.row, Boolean(action) && classes.withAction)}>
      <DeviceName device={device} />
      <div className={classes.end}>
        {action && <div className={classes.action}>{action}</div>}
        <div className={classes.status}>
          {showBiometricStatus ? (
            <BiometryBadge type={device.biometryType} />
          ) : (
            <KeyloomDeviceStatus state={device.state} areAllDone={allDevicesHasDoneState} />
          )}
        </div>
      </div>
    </div>
  );
}

function BiometryBadge({ type }: { type: DeviceRow["biometryType"] }) {
  if (!type) return null;
  const { text, Icon } = biometryBadges[type];
  return (
    <>
      <Icon />
      <Highlighted>{text}</Highlighted>
    </>
  );
}

function KeyloomDeviceStatus({ state, areAllDone }: { state: DeviceRow["state"]; areAllDone?: boolean }) {
  // Hidden from screen readers because the text beside it already tells what is going on.
  const spinner = <CircularProgress size={14} aria-hidden />;
  const badge = (text: string, icon: ReactNode) => (
    <>
      <Highlighted>{text}</Highlighted>
      {icon}
    </>
  );
  switch (state) {
    case "failed":
      return badge("Couldn't generate", <WarningIcon color="var(--universal-warning)" />);
    // The tick stands without text here, so its label has to say what it means.
    case "done":
      return areAllDone ? (
        <GradientCheckIcon aria-label="Has passkeys" />
      ) : (
        <GreyCheckIcon aria-label="Has passkeys" />
      );
    case "generated":
      return badge("Done", <GradientCheckIcon />);
    case "generating":
      return badge("Generating passkeys", spinner);
    case "idle":
      return badge("Open Vellmar to continue", spinner);
    // An "unsupported" device, for one, ends here and shows no status.
    default:
      return null;
  }
}
