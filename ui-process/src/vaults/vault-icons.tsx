/*
 * Draws the icons that stand for vaults, their members and the actions on them. Single-path icons
 * come straight from the Material Design set, while the vault and the two transfer icons are drawn
 * here as strokes. The tile puts the vault icon on a coloured shape for use in rows.
 */
import {
  mdiAccountClockOutline,
  mdiAccountGroupOutline,
  mdiAccountMultipleOutline,
  mdiAccountOutline,
  mdiCogOutline,
  mdiPlusBoxOutline,
} from "@mdi/js";
import { isPersonalVault, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { createIcon, createPathIcon } from "../kit/icons/create-icon.tsx";
import { ShapedIcon } from "../kit/icons/vellmar-entity-icon.tsx";

/**
 * The shapes are laid out on a grid of 14 by 14, which the coordinates must stay within. The
 * strokes take currentColor, so the icon follows the text around it.
 */
export const VaultIcon = createIcon(
  "VaultIcon",
  { width: 14, height: 14 },
  <g stroke="currentColor" strokeWidth={1.35} strokeLinecap="round">
    <rect x={1} y={1} width={12} height={11} rx={2} />
    <circle cx={7} cy={6.5} r={2} />
    <path d="M3.75 12V13.25M10.25 12V13.25" />
  </g>,
);

const useStyles = defineStyles()({ tile: { flexShrink: 0, borderRadius: "var(--corner-radius-medium)" } });

/** A vault's icon on a square, as records have it. The colour tells shared vaults from the personal one. */
export function VaultTile({ vault, className }: { vault: VaultRecord; className?: string }) {
  const { classes, cx } = useStyles();
  // An undefined colour leaves the choice to ShapedIcon. The caller's class is joined to the
  // tile's own, which is how the no-access screen asks for 40 by 40.
  return (
    <ShapedIcon
      color={isPersonalVault(vault) ? undefined : "var(--button-accent)"}
      className={cx(classes.tile, className)}
    >
      <VaultIcon width="50%" height="50%" />
    </ShapedIcon>
  );
}

export const AddVaultIcon = createPathIcon("AddVaultIcon", mdiPlusBoxOutline);
export const ManageVaultsIcon = createPathIcon("ManageVaultsIcon", mdiCogOutline);
export const PersonalVaultIcon = createPathIcon("PersonalVaultIcon", mdiAccountOutline);
export const PendingAccessIcon = createPathIcon("PendingAccessIcon", mdiAccountClockOutline);
export const EveryoneIcon = createPathIcon("EveryoneIcon", mdiAccountGroupOutline);
export const PeopleIcon = createPathIcon("PeopleIcon", mdiAccountMultipleOutline);

/** A square with an arrow into its corner; the square behind it stays for a copy and is gone after a move. */
const createTransferIcon = (name: string, strokeDasharray?: string) =>
  createIcon(
    name,
    { width: 20, height: 20 },
    <g stroke="currentColor" strokeWidth={1.75} strokeLinecap="round" strokeLinejoin="round">
      <path
        d="M13 2.5V2.5A1.5 1.5 0 0 0 11.5 1H3A2 2 0 0 0 1 3V11.5A1.5 1.5 0 0 0 2.5 13"
        strokeDasharray={strokeDasharray}
      />
      <rect x={5.5} y={5.5} width={13.5} height={13.5} rx={2.5} />
      <path d="M9.5 9.5L15 15M15 10.5V15H10.5" />
    </g>,
  );

/**
 * With no dash pattern React leaves the attribute out, so the square behind is a solid line.
 */
export const CopyToIcon = createTransferIcon("CopyToIcon");
/**
 * Dashes of 1.5 with gaps of 3.5 break up the square behind; the front square and the arrow stay
 * solid.
 */
export const MoveToIcon = createTransferIcon("MoveToIcon", "1.5 3.5");
