/*
 * Shows who has a vault, as an icon with a word or a number. One function sorts a vault into
 * personal, pending, default or other, and both the member label and the teammates mark draw on
 * it. The label is given its count by the caller, whereas the mark counts memberships in the Redux
 * state itself.
 */
import type { SyntheticEvent } from "react";
import { useSelector } from "react-redux";
import { vaultsMembersSelector } from "#shared/state/vaults.ts";
import {
  isCustomVault,
  isPersonalVault,
  isTeamVaultWithoutAccess,
  type VaultRecord,
} from "#shared/vaults/vault-record.ts";
import { defineStyles } from "../kit/define-styles.ts";
import type { Icon } from "../kit/icons/create-icon.tsx";
import { EveryoneIcon, PendingAccessIcon, PeopleIcon, PersonalVaultIcon } from "./vault-icons.tsx";

const useStyles = defineStyles()({
  members: {
    display: "inline-flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 4,
    color: "var(--text-secondary)",
    fontSize: 12,
    fontWeight: 450,
    lineHeight: "16px",
    whiteSpace: "nowrap",
  },
  pending: {
    padding: "2px 6px",
    borderRadius: "var(--corner-radius-small)",
    background: "var(--surface-additional-basic)",
  },
});

/**
 * The order of the checks matters: a team vault without access is caught before isDefault is
 * looked at, so it reads "Pending access" and not "Everyone". Only the last case passes the count
 * on.
 */
function getVaultInfo(
  vault: VaultRecord,
  membersCount?: number,
): { icon: Icon; text?: string; membersCount?: number } {
  if (isPersonalVault(vault)) return { icon: PersonalVaultIcon, text: "Only you" };
  if (isTeamVaultWithoutAccess(vault)) return { icon: PendingAccessIcon, text: "Pending access" };
  return vault.isDefault ? { icon: EveryoneIcon, text: "Everyone" } : { icon: PeopleIcon, membersCount };
}

interface VaultMembersDataProps {
  vault: VaultRecord;
  membersCount?: number;
  variant?: "default" | "showOnlyCounter";
}

/** Who has a vault, in a word or a number. */
export function VaultMembersData({ vault, membersCount, variant }: VaultMembersDataProps) {
  const info = getVaultInfo(vault, membersCount);
  // Text wins over the count unless only the counter is wanted. A shared vault with 3 members
  // shows "3" either way, while the default one shows "Everyone", or just its icon under
  // showOnlyCounter. The ?? keeps a count of 0 visible.
  return (
    <span className={useStyles().classes.members}>
      <info.icon />
      {variant === "showOnlyCounter" ? info.membersCount : (info.text ?? info.membersCount)}
    </span>
  );
}

export function PendingTeamVaultEndAdornment() {
  const { classes, cx } = useStyles();
  return (
    <span className={cx(classes.members, classes.pending)}>
      <PendingAccessIcon />
      Pending access
    </span>
  );
}

interface VaultTeammatesProps {
  vault?: VaultRecord;
  classNames?: { teamMates?: string };
  variant?: "selectCredentialsDialog";
}

/**
 * Both the press and the click are stopped, since a row may react to either.
 */
const stopHere = (event: SyntheticEvent) => event.stopPropagation();

/** The mark of who can use the credentials of a vault. */
export function VaultTeammates({ vault, classNames, variant }: VaultTeammatesProps) {
  const { classes, cx } = useStyles();
  const members = useSelector(vaultsMembersSelector);
  // This return has to stay below the hooks, or their number would change between renders once a
  // vault arrives.
  if (!vault) return null;
  // A copy with pendingAccess cleared is passed, so the icon tells whose vault it is even while
  // access is pending. No count is needed, as only the icon is taken.
  const { icon: Mark } = getVaultInfo({ ...vault, pendingAccess: false });
  const size = variant === "selectCredentialsDialog" ? 12 : 14;
  // Memberships are counted for custom vaults alone: rows with vault_id 2, 2 and 3 give 2 for
  // vault 2. For other vaults the expression is false, which React draws as nothing.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it only keeps clicks from its row
    <span className={cx(classes.members, classNames?.teamMates)} onClick={stopHere} onMouseDown={stopHere}>
      <Mark width={size} height={size} />
      {isCustomVault(vault) && members.filter(({ vault_id }) => vault_id === vault.id).length}
    </span>
  );
}
