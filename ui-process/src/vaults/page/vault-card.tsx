/*
 * Draws a vault as a card in the list, around a summary with its icon, its name and its members.
 * The click handler is given to the whole item and not to the button inside it, so a press on the
 * button, by mouse or keyboard, gets there by bubbling up. Beside the button come the counts of
 * the record kinds that the vault has, and a Keyloom button if the store has profiles for it.
 * `VaultSummary` calls the same counts hook for itself, so it needs nothing but the vault.
 */
import type { ComponentPropsWithoutRef } from "react";
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectVaultHasKeyloomProfiles } from "#shared/state/vault-keyloom-profiles.ts";
import {
  extractVisibleVaultMembers,
  isNewVaultWithMembers,
  type VaultRecord,
} from "#shared/vaults/vault-record.ts";
import { defineStyles, EntityItem } from "../../kit/index.ts";
import { ellipsis, innerFocusRing } from "../../kit/shared-rules.ts";
import { countedKinds, formatCount } from "../counted-kinds.ts";
import { VaultTile } from "../vault-icons.tsx";
import { VaultMembersData } from "../vault-members-data.tsx";
import { KindIcon, useRecordCounts } from "./record-counts.tsx";
import { VaultKeyloomButton } from "./vault-keyloom-profiles.tsx";

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 10, minWidth: 0 },
  card: { paddingRight: 15, containerType: "inline-size", "&:has(> :focus-visible)": innerFocusRing },
  opener: {
    flex: 1,
    padding: 0,
    border: "none",
    background: "none",
    color: "inherit",
    font: "inherit",
    outline: "none",
    textAlign: "left",
  },
  text: { display: "flex", flexDirection: "column", minWidth: 0 },
  name: { fontSize: 14, fontWeight: 500, lineHeight: "20px", ...ellipsis },
  placeholder: { color: "var(--text-secondary)", fontWeight: 450 },
  counts: {
    display: "flex",
    gap: 14,
    color: "var(--text-secondary)",
    fontSize: 12,
    "&:not(:last-child)": { paddingRight: 14, borderRight: "1px solid var(--border-basic)" },
    // Beside the open panel of a small window, the name needs the room.
    "@container (max-width: 280px)": { display: "none" },
  },
  count: { display: "flex", alignItems: "center", gap: 4 },
});

/** A vault's icon and name, and who has it. */
export function VaultSummary({ vault }: { vault: VaultRecord }) {
  const { classes, cx } = useStyles();
  const isNew = isNewVaultWithMembers(vault);
  // Only `undefined` hides the members line. A vault whose counts are all 0 still shows it.
  const hasCounts = useRecordCounts(vault) !== undefined;
  return (
    <span className={classes.row}>
      <VaultTile vault={vault} />
      <span className={classes.text}>
        <span title={vault.name} className={cx(classes.name, !vault.name && classes.placeholder)}>
          {vault.name || (isNew ? "Enter vault name, e.g. Production..." : "Unnamed")}
        </span>
        {hasCounts && (
          <VaultMembersData vault={vault} membersCount={extractVisibleVaultMembers(vault).length} />
        )}
      </span>
    </span>
  );
}

/**
 * `onClick` has the type of a div's handler, as the item takes it and not the button.
 */
interface VaultCardProps extends Pick<ComponentPropsWithoutRef<"div">, "onClick"> {
  vault: VaultRecord;
  selected: boolean;
}

export function VaultCard({ vault, selected, onClick }: VaultCardProps) {
  const { classes, cx } = useStyles();
  const counts = useRecordCounts(vault);
  const hasProfiles = useSelector((state: RootState) => selectVaultHasKeyloomProfiles(state, vault.id));
  // Drops kinds with a count of 0, and leaves the list empty while there are no counts at all.
  // With 3 hosts, 0 SSH keys, 1 identity and 0 snippets, just hosts and identities remain, in the
  // order of `countedKinds`.
  const present = countedKinds.filter((kind) => counts?.[kind]);
  return (
    <EntityItem
      data-opens-vault
      selected={selected}
      className={cx(classes.row, classes.card)}
      onClick={onClick}
    >
      <button type="button" aria-current={selected} className={cx(classes.row, classes.opener)}>
        <VaultSummary vault={vault} />
      </button>
      {counts && present.length > 0 && (
        <span className={classes.counts}>
          {present.map((kind) => (
            <span key={kind} title={formatCount(kind, counts[kind])} className={classes.count}>
              <KindIcon kind={kind} size={14} />
              {counts[kind]}
            </span>
          ))}
        </span>
      )}
      {hasProfiles && <VaultKeyloomButton vault={vault} />}
    </EntityItem>
  );
}
