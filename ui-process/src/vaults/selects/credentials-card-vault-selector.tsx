/*
 * Shows where the credentials for a shared host or group come from and lets the user change that.
 * The component keeps no mode itself: a choice in the menu is reported to analytics and then
 * handed to the caller, whose new mode comes back through the props. Depending on the mode and on
 * the passwords in the record, the menu also warns that a choice would share a saved password.
 */
import type { ReactNode } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { convertToCredentialsSharingOptionChangedProperties } from "#shared/analytics/credentials.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { PERSONAL_VAULT } from "#shared/records/vault.ts";
import { getVaultName, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem, MenuSeparator } from "../../kit/menus/menu-item.tsx";
import { ellipsis, focusRing } from "../../kit/shared-rules.ts";
import { VaultIcon } from "../vault-icons.tsx";
import { VaultTeammates } from "../vault-members-data.tsx";

interface CredentialsCardVaultSelectorProps {
  vault: VaultRecord;
  editableEntity: Host | Group;
  /**
   * Without a mode there is nothing to change, so the control becomes plain text with the name of
   * the personal vault.
   */
  mode?: CredentialsMode | null;
  disabled?: boolean;
  /**
   * Adds the MultiKey entry, below a separator. The name of a mode that is already "multikey" is
   * shown regardless.
   */
  isMultikeyAvailable?: boolean;
  menuWidth?: number;
  className?: string;
  onChangeCredentialsMode: (mode: CredentialsMode) => void;
}

/**
 * The description's "pre-line" turns the "\n" in the texts into line breaks, and "anywhere" lets a
 * long vault name wrap within the 190 pixels.
 */
const useStyles = defineStyles()({
  line: {
    display: "inline-flex",
    alignItems: "center",
    gap: 5,
    minWidth: 0,
    padding: "2px 5px",
    border: "none",
    borderRadius: "var(--corner-radius-small)",
    background: "none",
    color: "var(--text-primary)",
    font: "inherit",
    "& > svg": { flexShrink: 0, color: "var(--text-secondary)" },
  },
  trigger: {
    "&:hover, &[aria-expanded=true]": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": focusRing,
  },
  name: ellipsis,
  item: { height: "auto", alignItems: "flex-start", padding: 10, "& > span:nth-child(2)": { marginTop: 3 } },
  description: {
    display: "block",
    maxWidth: 190,
    color: "var(--text-secondary)",
    fontSize: 12,
    lineHeight: "16px",
    whiteSpace: "pre-line",
    overflowWrap: "anywhere",
  },
});

/** Whether a password lies in a host or group itself, and so goes to its vault with "credentials_sharing". */
const hasOwnPassword = ({ ssh_config: ssh, telnet_config: telnet }: Host | Group) =>
  [ssh?.identity, ssh?.proxy?.identity, telnet?.identity].some((own) => !own?.is_visible && own?.password);

/** Chooses from where the members of a team vault take the credentials of a host or group. */
export function CredentialsCardVaultSelector(props: CredentialsCardVaultSelectorProps) {
  const { editableEntity: entity, mode, className } = props;
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const vault = props.vault;
  // Each mode is named after the place the credentials come from, so "credentials_sharing" bears
  // the name of the record's own vault. The same names serve the trigger and the menu.
  const names: Record<CredentialsMode, string> = {
    no_credentials_sharing: PERSONAL_VAULT.name,
    credentials_sharing: getVaultName(vault, { excludeSuffixForPredefinedVaults: true }),
    multikey: "MultiKey",
  };
  const store = (
    <>
      <VaultIcon />
      <span className={classes.name}>{names[mode ?? "no_credentials_sharing"]}</span>
    </>
  );
  // Leaves before the menu is built, so a disabled control has neither a button nor an arrow.
  if (!mode || props.disabled) return <span className={cx(classes.line, className)}>{store}</span>;

  // The warning is for a change that is still to come, so it is left out once sharing is on. An
  // SSH identity with a password and is_visible unset brings it up; the same identity with
  // is_visible set does not, nor does one without a password. The proxy's and the Telnet identity
  // count in the same way.
  const sharingNote =
    mode !== "credentials_sharing" && hasOwnPassword(entity)
      ? `\nThis shares your saved password with everybody in ${getVaultName(vault)}.`
      : "";
  const toggler = (
    <button type="button" className={cx(classes.line, classes.trigger, className)}>
      {store}
      <DownArrowIcon />
    </button>
  );
  // Passed as onOpen, so openings are counted even when nothing is chosen afterwards.
  const reportOpening = () =>
    dispatch(analytics("credentialsSharingPickerPressed", { isSharedEntity: toYesOrNo(entity.is_shared) }));
  return (
    <Menu toggler={toggler} position="right" style={{ width: props.menuWidth }} onOpen={reportOpening}>
      {({ closeMenu }) => {
        // Builds one entry. The mark at its end is optional: the two vault modes show the
        // teammates concerned, MultiKey shows none.
        const item = (credentialsMode: CredentialsMode, description: string, mark?: ReactNode) => (
          <MenuItem
            className={classes.item}
            endAdornment={mark}
            onClick={() => {
              closeMenu();
              // Worked out before the callback below, so the report describes the record as it was
              // when the choice was made. Choosing the current mode again is reported and passed
              // on like any other choice.
              const properties = convertToCredentialsSharingOptionChangedProperties({
                credentialsMode,
                entity,
              });
              dispatch(analytics("credentialsSharingOptionChanged", properties));
              props.onChangeCredentialsMode(credentialsMode);
            }}
          >
            {names[credentialsMode]}
            <span className={classes.description}>{description}</span>
          </MenuItem>
        );
        return (
          <>
            {item(
              "no_credentials_sharing",
              "Members connect with credentials from their personal vaults.",
              <VaultTeammates vault={PERSONAL_VAULT} />,
            )}
            {item(
              "credentials_sharing",
              (vault.isDefault
                ? "The entire team can connect using shared credentials."
                : "Members connect with shared credentials saved in this vault.") + sharingNote,
              <VaultTeammates vault={vault} />,
            )}
            {props.isMultikeyAvailable && (
              <>
                <MenuSeparator />
                {item("multikey", "Members connect with their\ndevice-bound passkeys.")}
              </>
            )}
          </>
        );
      }}
    </Menu>
  );
}
