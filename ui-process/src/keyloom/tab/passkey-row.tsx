/*
 * Shows what one device holds for the chosen passkey type. The row is searched for that type once,
 * and the result steers the rest: with a passkey there is an age and the public key, without one a
 * sentence takes the key's place. Security keys also get a removal menu, which dispatches a
 * request and then reflects the row's "removing" state from the store.
 */
import { format, formatDistanceToNow } from "date-fns";
import { useEffect } from "react";
import { useDispatch } from "react-redux";
import { removeKeyloomSecurityKeyBoundPasskey } from "#shared/actions/keyloom.ts";
import type { PasskeyTypeName } from "#shared/records/passkey-types.ts";
import { type DeviceRow, isFIDO2Row } from "#shared/state/keyloom-devices.ts";
import { defineStyles, Tooltip, Typography, useForceUpdate } from "../../kit/index.ts";
import { DeviceName } from "../devices/device-preview.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import { RemovalMenu } from "./small-controls.tsx";

const AGE_REFRESH_MS = 60_000;

/**
 * The two-line limit on `key` needs the `-webkit-box` display, the vertical orientation and the
 * hidden overflow together. `break-all` lets a long key wrap although it has few natural break
 * points.
 */
const useStyles = defineStyles()({
  header: { display: "flex", alignItems: "center", gap: 8, paddingRight: 4 },
  box: {
    padding: "8px 12px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-light)",
  },
  key: {
    display: "-webkit-box",
    overflow: "hidden",
    fontFamily: '"Source Code Pro", monospace',
    userSelect: "text",
    wordBreak: "break-all",
    WebkitBoxOrient: "vertical",
    WebkitLineClamp: 2,
  },
});

export function PasskeyRow({ row, type }: { row: DeviceRow; type: PasskeyTypeName }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { wizard_id, sendRemoveFIDO2DeviceButtonPressed } = useKeyloomAnalytics();
  // Undefined when the device has no passkey of this type, which hides both the age and the menu.
  const passkey = row.passkeys.find(({ meta }) => meta?.type === type)?.passkey;
  // The row is not taken away here. It goes once the store no longer lists it.
  const remove = (id: number) => {
    sendRemoveFIDO2DeviceButtonPressed();
    dispatch(removeKeyloomSecurityKeyBoundPasskey.request({ id, wizard_id }));
  };
  return (
    <li>
      <div className={classes.header}>
        <DeviceName device={row} />
        {passkey && <Age since={new Date(passkey.created_at)} />}
        {passkey && isFIDO2Row(row) && (
          <RemovalMenu
            size="small"
            label="Security key menu"
            entry="Remove"
            progress={row.state === "removing"}
            onChoose={() => remove(passkey.remote_id)}
          />
        )}
      </div>
      <div className={classes.box}>
        <Typography variant="body2" color="secondary" className={classes.key}>
          {passkey?.public_key ?? `${type} passkey is not available for this device`}
        </Typography>
      </div>
    </li>
  );
}

/**
 * The text depends on the current time, not just on props, so a timer forces a render each minute.
 * A `since` five minutes ahead is clamped to now and reads "less than a minute ago" instead of "in
 * 5 minutes", while the tooltip shows the unclamped time.
 */
function Age({ since }: { since: Date }) {
  const refresh = useForceUpdate();
  useEffect(() => {
    const timer = setInterval(refresh, AGE_REFRESH_MS);
    // Without this the timer would go on asking an unmounted component to render.
    return () => clearInterval(timer);
  }, [refresh]);
  return (
    <Tooltip title={format(since, "dd/LL/yy - HH:mm")}>
      <Typography variant="body2" color="secondary" whiteSpace="nowrap">
        {/* Another device's clock may be ahead. */}
        {formatDistanceToNow(Math.min(since.getTime(), Date.now()), { addSuffix: true })}
      </Typography>
    </Tooltip>
  );
}
