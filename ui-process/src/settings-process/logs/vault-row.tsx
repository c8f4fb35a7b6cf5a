/*
 * Lays out a vault's icon, name and optional controls in one line, for both the logs list and the
 * dialog that confirms disabling. The name takes the free space and is cut when too long, so its
 * title holds the full text.
 */
import type { ReactNode } from "react";
import type { VaultRecord } from "#shared/vaults/vault-record.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { VaultTile } from "../../vaults/vault-icons.tsx";

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 12 },
  name: { flex: 1, color: "var(--text-primary)", fontSize: 14, ...ellipsis },
});

/** A vault's icon and name, followed by its controls. */
export function VaultRow({ vault, children }: { vault: VaultRecord; children?: ReactNode }) {
  const { classes } = useStyles();
  return (
    <div className={classes.row}>
      <VaultTile vault={vault} />
      <span className={classes.name} title={vault.name}>
        {vault.name}
      </span>
      {children}
    </div>
  );
}
