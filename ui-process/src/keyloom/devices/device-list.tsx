/*
 * Lists the devices of a Keyloom, one preview per row, with an optional extra row at the end. If
 * actions are wanted, the state of a row decides its button: a retry after a failure, a log-out
 * for a device that is idle or unsupported, and none otherwise.
 */
import type { ReactNode } from "react";
import { type DeviceRow, isDone } from "#shared/state/keyloom-devices.ts";
import { Button, defineStyles, ScrollableList, ScrollableListItem } from "../../kit/index.ts";
import { RefreshIcon } from "../parts/keyloom-icons.tsx";
import { KeyloomDevicePreview } from "./device-preview.tsx";
import { useLogoutKeyloomDevice, useRegenerateDevicePasskeys } from "./use-device-actions.ts";

interface KeyloomDeviceListProps {
  keyloomDevices: DeviceRow[];
  /** Offers "Log out" and "Try again" on the rows that hold up the set-up. */
  hasActions?: boolean;
  showBiometricStatus?: boolean;
  listEndAdornment?: ReactNode;
}

const useStyles = defineStyles()({
  frame: { display: "flex", width: "100%", maxWidth: 520, minHeight: 64, marginBottom: -10 },
  list: { padding: 10, borderRadius: 15, background: "var(--surface-additional-light)" },
  bold: { fontWeight: 700 },
});

export function KeyloomDeviceList({
  keyloomDevices,
  hasActions,
  showBiometricStatus,
  listEndAdornment,
}: KeyloomDeviceListProps) {
  const { classes } = useStyles();
  // One hook serves the whole list, so it remembers a single device, and the row in question is
  // found by that device's ID.
  const logout = useLogoutKeyloomDevice();
  const regenerate = useRegenerateDevicePasskeys();

  const actionOf = (row: DeviceRow) => {
    // Checked before the current device is ruled out below, so a failed row keeps its retry button
    // even if it is this device.
    if (row.state === "failed") {
      return (
        <Button size="small" leftIcon={<RefreshIcon />} onClick={regenerate}>
          Try again
        </Button>
      );
    }
    // This device isn't offered its own log-out, and a row that is "generating" or "done" needs no
    // button.
    if (row.device.is_current_device || (row.state !== "idle" && row.state !== "unsupported")) return null;
    const isRunning = logout.deviceInProgress?.device.id === row.device.id;
    return (
      <Button size="small" className={classes.bold} progress={isRunning} onClick={() => logout.request(row)}>
        Log out
      </Button>
    );
  };
  // The finished look is worked out from the whole list and is the same for each row. It takes at
  // least two devices: a lone device that is done yields false, two that are both done yield true.
  return (
    <div className={classes.frame}>
      <ScrollableList listProps={{ className: classes.list, "aria-label": "Devices" }}>
        {keyloomDevices.map((row, index) => (
          <ScrollableListItem key={`${row.device.mobile_type} ${row.device.id}`} isFirstItem={index === 0}>
            <KeyloomDevicePreview
              device={row}
              showBiometricStatus={showBiometricStatus}
              allDevicesHasDoneState={keyloomDevices.length > 1 && keyloomDevices.every(isDone)}
              action={hasActions && actionOf(row)}
            />
          </ScrollableListItem>
        ))}
        {listEndAdornment && <ScrollableListItem>{listEndAdornment}</ScrollableListItem>}
      </ScrollableList>
    </div>
  );
}
