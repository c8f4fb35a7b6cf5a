/*
 * Draws three buttons that open a menu of vaults. The two selects for forms take their entries
 * from useVaultSelectMenu, which decides whether a choice changes the form's target or moves the
 * saved record. The one for the empty screen has no record to move, so it builds its entries from
 * the editable vaults and just reports the choice. All three share useVaultMenu, which ties the
 * button to its menu.
 */
import { useSelector } from "react-redux";
import { editableVaultsSelector, vaultsMembersSelector } from "#shared/state/vaults.ts";
import type { VaultRecord } from "#shared/vaults/vault-record.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { CheckIcon, DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { useContextMenu } from "../../kit/menus/use-context-menu.ts";
import { focusRing } from "../../kit/shared-rules.ts";
import { EntitiesContextMenu } from "../../lists/entities-context-menu.tsx";
import { describeVault } from "../menus/vault-menu-items.tsx";
import { VaultIcon } from "../vault-icons.tsx";
import { VaultPresenter } from "../vault-presenters.tsx";
import { useVaultSelectMenu, type VaultChoice } from "./use-vault-select-menu.ts";

export interface VaultSelectProps extends VaultChoice {
  /**
   * The vault shown on the button. It is separate from the entry in VaultChoice, which is what a
   * choice acts on.
   */
  selectedVault: VaultRecord;
  disabled?: boolean;
}

/**
 * The variants are laid over "trigger", and "terminal" over "single" as well, so the order of the
 * rules matters: a later one wins. The open state is styled through aria-expanded, which also
 * turns the arrow, so the attribute must stay on the button that directly contains the icon.
 */
const useStyles = defineStyles()({
  trigger: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    minWidth: 0,
    maxWidth: "100%",
    padding: 0,
    border: "none",
    background: "none",
    color: "var(--text-primary)",
    font: "inherit",
    textAlign: "left",
    "& > svg": { flexShrink: 0 },
    "&:focus-visible": focusRing,
  },
  single: {
    alignSelf: "flex-start",
    gap: 4,
    borderRadius: "var(--corner-radius-extra-small)",
    color: "var(--text-secondary)",
    "&:enabled:hover, &[aria-expanded=true]": { color: "var(--text-primary)" },
  },
  terminal: {
    color: "inherit",
    opacity: 0.7,
    "&:enabled:hover, &[aria-expanded=true]": { color: "inherit", opacity: 1 },
  },
  ghost: {
    height: 36,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-medium)",
    "& > svg": { color: "var(--text-secondary)" },
    "&:enabled:hover, &[aria-expanded=true]": { background: "var(--surface-hover-basic)" },
    "&:disabled, &:disabled > svg": { color: "var(--text-disabled)" },
  },
  fullWidth: { width: "100%" },
  name: { flex: 1 },
  arrow: { transition: "transform 0.15s", "[aria-expanded=true] > &": { transform: "rotate(180deg)" } },
});

/** A button, and the menu that hangs from its lower left corner. */
function useVaultMenu() {
  // The one ref serves the button and the menu's anchor. It is still null in the first render,
  // which does no harm as the menu is closed then; opening it renders again with the element in
  // place.
  const { triggerRef, isOpened, openMenu, closeMenu } = useContextMenu();
  return {
    closeMenu,
    triggerProps: {
      ref: triggerRef,
      "aria-haspopup": "menu",
      "aria-expanded": isOpened,
      onClick: openMenu,
    } as const,
    menuProps: {
      variant: "editForm",
      autoClose: true,
      open: isOpened,
      anchorEl: triggerRef.current,
      onClose: closeMenu,
    } as const,
  };
}

/** The compact select under the title of a form. */
export function VaultSingleSelect(props: VaultSelectProps & { variant?: "terminal" }) {
  const { classes, cx } = useStyles();
  const { triggerProps, menuProps, closeMenu } = useVaultMenu();
  // closeMenu comes after the spread props and goes to the hook as well, because a choice closes
  // the menu before it asks a question or moves a record.
  const menuItems = useVaultSelectMenu({ ...props, closeMenu });
  // Sets the look of both the button and the menu, so the two cannot differ.
  const isTerminal = props.variant === "terminal";
  return (
    <>
      <button
        type="button"
        {...triggerProps}
        disabled={props.disabled}
        className={cx(classes.trigger, classes.single, isTerminal && classes.terminal)}
      >
        <VaultPresenter vault={props.selectedVault} variant="small" />
        {!props.disabled && <DownArrowIcon width={10} height={10} />}
      </button>
      <EntitiesContextMenu {...menuProps} menuItems={menuItems} isTerminal={isTerminal} />
    </>
  );
}

/** The select as wide as a form's card. */
export function VaultGhostSelect(props: VaultSelectProps) {
  // Unlike the compact select, this one keeps its arrow when disabled and only dims it. The menu
  // is made as wide as the button, measured while open: a button 320 pixels wide gives a menu of
  // 320.
  const { classes, cx } = useStyles();
  const { triggerProps, menuProps, closeMenu } = useVaultMenu();
  const menuItems = useVaultSelectMenu({ ...props, closeMenu });
  return (
    <>
      <button
        type="button"
        {...triggerProps}
        disabled={props.disabled}
        className={cx(classes.trigger, classes.ghost, classes.fullWidth)}
      >
        <VaultIcon aria-label="Vault" />
        <VaultPresenter
          vault={props.selectedVault}
          excludeSuffixForPredefinedVaults
          className={classes.name}
        />
        <DownArrowIcon className={classes.arrow} />
      </button>
      <EntitiesContextMenu
        {...menuProps}
        menuItems={menuItems}
        style={menuProps.open ? { width: menuProps.anchorEl?.offsetWidth } : undefined}
      />
    </>
  );
}

/**
 * Has neither a record nor a disabled state; the caller keeps the selected vault and must pass the
 * new one back in.
 */
interface EmptyScreenVaultSelectorProps {
  className?: string;
  selectedVault: VaultRecord;
  onVaultSelect: (vault: VaultRecord) => void;
}

/** Chooses the vault of the first host, on the empty Hosts screen. */
export function EmptyScreenVaultSelector({
  className,
  selectedVault,
  onVaultSelect,
}: EmptyScreenVaultSelectorProps) {
  const { classes, cx } = useStyles();
  const { triggerProps, menuProps } = useVaultMenu();
  const members = useSelector(vaultsMembersSelector);
  // Only vaults the user may edit are offered, since the host is to be saved there. A selected
  // vault outside that list would still show on the button, but no entry would carry the check
  // mark.
  const menuItems = useSelector(editableVaultsSelector).map((vault) => ({
    ...describeVault(vault, members),
    endAdornment: vault.id === selectedVault.id && <CheckIcon aria-label="Current vault" />,
    // Hands over the whole vault record, not the config that the form selects pass to
    // onChangeVault.
    handler: () => onVaultSelect(vault),
  }));
  return (
    <>
      <button
        type="button"
        {...triggerProps}
        aria-label="Empty screen vault selector"
        className={cx(classes.trigger, classes.ghost, className)}
      >
        <VaultIcon />
        <VaultPresenter vault={selectedVault} excludeSuffixForPredefinedVaults />
        <DownArrowIcon className={classes.arrow} />
      </button>
      <EntitiesContextMenu {...menuProps} menuItems={menuItems} />
    </>
  );
}
