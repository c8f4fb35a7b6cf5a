/*
 * Lays out the passkeys of one type with a type menu, a copy button, the device rows and a button
 * for adding a security key. The selected type belongs to the parent: choices go up through
 * `onChangeType` and come back as `type` along with new `rows`. The dialogs and usage events come
 * from hooks, so the card itself keeps no state.
 */
import { useSelector } from "react-redux";
import type { KeyloomData } from "#shared/records/keyloom-data.ts";
import type { PasskeyTypeName } from "#shared/records/passkey-types.ts";
import { type DeviceRow, keyloomNonBiometricRegularDevicesSelector } from "#shared/state/keyloom-devices.ts";
import { PasskeysTypesMenu } from "../../credentials/keyloom/passkeys-types-menu.tsx";
import { Button, DownArrowIcon, defineStyles, Typography } from "../../kit/index.ts";
import { DeviceName } from "../devices/device-preview.tsx";
import { FingerprintIcon } from "../parts/keyloom-icons.tsx";
import { AddFIDO2KeyButton } from "../security-keys/add-fido2-key-button.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import { PasskeyRow } from "./passkey-row.tsx";
import { CopyButton } from "./small-controls.tsx";
import { useKeyloomDialogs } from "./use-keyloom-dialogs.ts";

interface PasskeysCardProps {
  data: KeyloomData;
  type: PasskeyTypeName;
  /** The devices that hold a passkey of the type. */
  rows: DeviceRow[];
  /**
   * Shows the notice. Its device names come from the store's selector and not from `rows`, so it
   * can appear above an empty list.
   */
  needsSecurityKey: boolean;
  onChangeType: (type: PasskeyTypeName) => void;
}

const useStyles = defineStyles()({
  header: {
    display: "flex",
    justifyContent: "space-between",
    paddingBottom: 12,
    borderBottom: "1px solid var(--border-light)",
  },
  chevron: { transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
  list: {
    display: "flex",
    flexDirection: "column",
    gap: 12,
    margin: "10px 0",
    padding: 0,
    listStyle: "none",
  },
  notice: { margin: "0 8px 10px" },
});

/** The passkeys of one type, device by device. */
export function PasskeysCard({ data, type, rows, needsSecurityKey, onChangeType }: PasskeysCardProps) {
  const { classes, cx } = useStyles();
  const dialogs = useKeyloomDialogs();
  const events = useKeyloomAnalytics();
  // Read regardless of `needsSecurityKey`, because hooks must run in the same order on every
  // render.
  const withoutBiometry = useSelector(keyloomNonBiometricRegularDevicesSelector);
  // Takes the matching passkeys in row order. Joined with newlines, they put one public key on
  // each line, the layout an `authorized_keys` file uses. With no match the copied text is empty.
  const publicKeys = rows
    .flatMap(({ passkeys }) => passkeys.filter(({ meta }) => meta?.type === type))
    .map(({ passkey }) => passkey.public_key);

  const chooseType = (chosen: PasskeyTypeName) => {
    // Picking the current type again is no change, so it must not count as another view.
    if (chosen === type) return;
    onChangeType(chosen);
    events.sendKeyloomPasskeysViewed(chosen);
  };
  // The event records the press, so a cancelled dialog is counted too. When the dialog ends
  // without cancelling, the card moves to ECDSA-SK, where the new key is listed. This calls
  // `onChangeType` directly, so no "viewed" event goes out for a switch the user did not pick from
  // the menu.
  const addSecurityKey = async () => {
    events.sendAddFIDO2DeviceButtonPressed("Details Screen");
    if (await dialogs.addSecurityKey()) onChangeType("ECDSA-SK");
  };
  // A row's React key joins `mobile_type` and `id`, so two devices that share an id but differ in
  // `mobile_type` remain separate rows.
  return (
    <>
      <div className={classes.header}>
        <PasskeysTypesMenu
          toggler={(isOpen) => (
            <Button
              size="medium"
              variant="ghost"
              leftIcon={type === "ECDSA-SK" && <FingerprintIcon />}
              rightIcon={<DownArrowIcon className={cx(classes.chevron, isOpen && classes.turned)} />}
            >
              {type}
            </Button>
          )}
          availablePasskeysTypes="all"
          defaultKeyloomPasskeyType={data.defaultPasskeyType}
          selectedPasskeyType={type}
          setSelectedPasskeyType={chooseType}
        />
        <CopyButton
          label="Copy passkeys"
          text={publicKeys.join("\n")}
          onCopy={() =>
            events.sendKeyloomPasskeysInteracted({
              keyloomPasskeyType: type,
              keyloomUsername: data.username,
              keyloomPasskeyActionType: "Copy Passkeys",
            })
          }
        />
      </div>
      <ul className={classes.list}>
        {rows.map((row) => (
          <PasskeyRow key={`${row.device.mobile_type} ${row.device.id}`} row={row} type={type} />
        ))}
      </ul>
      {needsSecurityKey && (
        <div className={classes.notice}>
          <Typography bold color="primary">
            Add a FIDO2 key to use ECDSA-SK passkeys
          </Typography>
          <Typography color="secondary">
            This lets you connect from devices without biometric authentication.
          </Typography>
          {withoutBiometry.map((row) => (
            <DeviceName key={row.device.id} device={row} />
          ))}
        </div>
      )}
      <AddFIDO2KeyButton onClick={addSecurityKey} />
    </>
  );
}
