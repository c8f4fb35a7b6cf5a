/*
 * Renders the button that opens the vault picker, and the picker's menu. Whether it is open is the
 * caller's state: the button asks for the opposite and the menu asks for closing, both through
 * `onOpenChange`. The options read and change the selection in the store by themselves, so no
 * selection passes through here. Only the default variant ends with the commands for adding and
 * managing vaults.
 */
import { type SyntheticEvent, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { isTeamSelector, isUserUnauthorizedSelector, teamRoleSelector } from "#shared/state/user.ts";
import {
  isPendingAccessToTeamSelector,
  newVaultButtonTypeSelector,
  vaultPickerLabelSelector,
} from "#shared/state/vaults.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem, MenuSeparator } from "../../kit/menus/menu-item.tsx";
import { ellipsis } from "../../kit/shared-rules.ts";
import { newVaultCommands } from "../new-vault-commands.ts";
import { AddVaultIcon, ManageVaultsIcon } from "../vault-icons.tsx";
import { AllVaultsOption, VaultPickerList } from "./vault-filter-options.tsx";

interface VaultFilterDropdownProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** On the "Vaults" tab, which shows the label itself, or in the SFTP host chooser. */
  variant?: "default" | "sftp";
}

/**
 * The doubled `&&` in `onTab` raises the specificity, so that its size and color win over
 * single-class rules of the button.
 */
const useStyles = defineStyles()({
  menu: { width: 280, maxHeight: 392, marginTop: 5 },
  onTab: { "&&": { width: 30, height: 30, color: "inherit" } },
  inHeader: { maxWidth: 170 },
  label: { fontSize: 12, ...ellipsis },
});

/** The tab around the dropdown has a meaning of its own for clicks. */
const stopHere = (event: SyntheticEvent) => event.stopPropagation();

/** Chooses the vaults whose records this window shows. */
export function VaultFilterDropdown({ open, onOpenChange, variant = "default" }: VaultFilterDropdownProps) {
  const { classes } = useStyles();
  // The element is kept in state and not in a ref: setting it renders again, so the menu gets its
  // anchor even when it is open from the first render.
  const [trigger, setTrigger] = useState<HTMLButtonElement | null>(null);
  const label = useSelector(vaultPickerLabelSelector);
  // This return must stay below the other hooks, because React needs the same hooks in the same
  // order at each render.
  if (useSelector(isUserUnauthorizedSelector)) return null;

  const close = () => onOpenChange(false);
  const triggerProps = {
    ref: setTrigger,
    variant: "ghost",
    size: "small",
    "aria-haspopup": "menu",
    "aria-expanded": open,
    onDoubleClick: stopHere,
    // The click is kept from the tab first, then the state opposite to the one of this render is
    // requested.
    onClick: (event: SyntheticEvent) => {
      stopHere(event);
      onOpenChange(!open);
    },
  } as const;
  // React passes events up the component tree even from a portal, so double clicks inside the menu
  // would reach the tab too. That is why the list stops them as the button does.
  return (
    <>
      {variant === "sftp" ? (
        <Button {...triggerProps} rightIcon={<DownArrowIcon />} className={classes.inHeader}>
          <span className={classes.label}>{label}</span>
        </Button>
      ) : (
        <Button {...triggerProps} iconOnly aria-label="Select vaults" className={classes.onTab}>
          <DownArrowIcon />
        </Button>
      )}
      <Menu
        open={open}
        anchorEl={trigger}
        className={classes.menu}
        listProps={{ "aria-label": "Vault picker", onDoubleClick: stopHere }}
        onClose={close}
      >
        <AllVaultsOption />
        <VaultPickerList />
        {variant === "default" && <VaultPickerFooter onDone={close} />}
      </Menu>
    </>
  );
}

/**
 * Adding and managing depend on separate conditions: "Add vault" on the button type from the
 * store, "Manage vaults" on being in a team. A user outside a team can thus see "Add vault" alone,
 * without a separator. While access to the team is pending, nothing is shown.
 */
function VaultPickerFooter({ onDone }: { onDone: () => void }) {
  const { onNewVault, onManageVaults } = newVaultCommands(useDispatch());
  const isTeam = useSelector(isTeamSelector);
  const teamRole = useSelector(teamRoleSelector);
  const canAdd = useSelector(newVaultButtonTypeSelector) === "newVault";
  if (useSelector(isPendingAccessToTeamSelector)) return null;

  // Wraps a command into a click handler that runs it and then closes the menu. The click event is
  // dropped, so the command gets no arguments.
  const andClose = (command: () => void) => () => {
    command();
    onDone();
  };
  return (
    <>
      {isTeam && <MenuSeparator />}
      {canAdd && (
        <MenuItem icon={<AddVaultIcon />} onClick={andClose(() => onNewVault("Vaults Filter", teamRole))}>
          Add vault
        </MenuItem>
      )}
      {isTeam && (
        <MenuItem icon={<ManageVaultsIcon />} onClick={andClose(onManageVaults)}>
          Manage vaults
        </MenuItem>
      )}
    </>
  );
}
