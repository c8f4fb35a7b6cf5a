/*
 * Shows a finished identity: its public link, the passkeys of one type, and the offer to make that
 * type the default. The type the user picks is the only thing kept in state here. The link, the
 * rows and the offer are worked out from it, `data` and the store in every render, so a choice
 * made in `PasskeysCard` changes them together.
 */
import { useState } from "react";
import { useSelector } from "react-redux";
import type { KeyloomData } from "#shared/records/keyloom-data.ts";
import type { PasskeyTypeName } from "#shared/records/passkey-types.ts";
import { keyloomDevicesSelector } from "#shared/state/keyloom-devices.ts";
import { getKeyloomProfileLink } from "#shared/state/vault-keyloom-profiles.ts";
import { SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { defineStyles, Typography } from "../../kit/index.ts";
import { WarnAboutKeyloomDeviceCount } from "../devices/device-count-warning.tsx";
import { useKeyloomSite } from "../keyloom-links.ts";
import { KeyloomLogo } from "../parts/keyloom-icons.tsx";
import { DefaultTypeSwitch } from "./default-type-switch.tsx";
import { PasskeysCard } from "./passkeys-card.tsx";
import { CopyButton, RemovalMenu } from "./small-controls.tsx";
import { useKeyloomDialogs } from "./use-keyloom-dialogs.ts";

/**
 * The "copy" parameter lets the rule of `bar` refer to the class of the button inside it. The
 * button is hidden by opacity, so the keyboard can still reach it, and focus makes it visible.
 */
const useStyles = defineStyles<void, "copy">()((_theme, _parameters, classes) => ({
  view: { display: "flex", flexDirection: "column", flexShrink: 0, gap: 15, width: "100%", maxWidth: 600 },
  card: {
    padding: "12px 15px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
  },
  bar: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    "& > svg": { flexShrink: 0 },
    [`&:hover .${classes.copy}, & .${classes.copy}:focus-visible`]: { opacity: 1 },
  },
  copy: { opacity: 0, transition: "opacity 0.1s" },
}));

/** For a finished identity. The chosen type ends with the view, so a later identity starts at its default again. */
export function DetailsView({ data }: { data: KeyloomData }) {
  const { classes, cx } = useStyles();
  const dialogs = useKeyloomDialogs();
  const [chosenType, setChosenType] = useState<PasskeyTypeName>();
  // Until the user picks a type, the view follows the default, even when that changes. A picked
  // type stays, and once it has become the default, `isDefault` turns true without any change of
  // state.
  const type = chosenType ?? data.defaultPasskeyType;
  const isDefault = type === data.defaultPasskeyType;
  // The default type is left out of the link, and any other type is named in it.
  const link = getKeyloomProfileLink(useKeyloomSite(), data.username, isDefault ? undefined : type);
  // Only "ECDSA-SK" depends on a setting. While that is off, the rows are empty, the card learns
  // that a security key is needed, and no switch is offered.
  const isUsable = type !== "ECDSA-SK" || data.skPasskeysEnabled;
  // A device is listed if at least one of its passkeys has this type; passkeys without `meta`
  // don't count. The filter stands outside the selector because a new array from within it would
  // cause a render on every change of the store.
  const rows = useSelector(keyloomDevicesSelector).filter(
    ({ passkeys }) => isUsable && passkeys.some(({ meta }) => meta?.type === type),
  );
  return (
    <div className={classes.view}>
      <section aria-label="Public profile" className={cx(classes.card, classes.bar)}>
        <KeyloomLogo width={28} height={28} />
        <Typography bold flex ellipsis color="primary">
          {link}
        </Typography>
        <CopyButton label="Copy link" text={link} className={classes.copy} />
        <RemovalMenu
          size="medium"
          label="Keyloom menu"
          entry="Delete Keyloom"
          onChoose={dialogs.deleteKeyloom}
        />
      </section>
      <SettingsTitle>Passkeys</SettingsTitle>
      <section aria-label="Passkeys" className={classes.card}>
        <PasskeysCard
          data={data}
          type={type}
          rows={rows}
          needsSecurityKey={!isUsable}
          onChangeType={setChosenType}
        />
      </section>
      <DefaultTypeSwitch type={type} isDue={rows.length > 0 && !isDefault} />
      <WarnAboutKeyloomDeviceCount />
    </div>
  );
}
