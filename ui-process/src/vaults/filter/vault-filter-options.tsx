/*
 * Renders the checkable entries of the vault filter: one for all vaults at once and one for each
 * vault, with an "only" button where access is not pending. They share one hook, which reads the
 * selected ids from the store and dispatches a complete new list, followed by usage events. A row
 * computes that list from the current one when it is clicked; the checkbox in it merely shows the
 * result. The entries keep no state of their own.
 */
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { PERSONAL_VAULT_ID } from "#shared/records/vault.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import {
  isPendingAccessToTeamSelector,
  selectedVaultIdsSelector,
  selectVaults,
  vaultsMembersSelector,
  vaultsSelector,
} from "#shared/state/vaults.ts";
import type { VaultIds } from "#shared/vaults/selection.ts";
import { getVaultMembersNumber, isPersonalVault, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { MenuItem, MenuSeparator } from "../../kit/menus/menu-item.tsx";
import { Checkbox } from "../../kit/selectors/checkbox.tsx";
import { ellipsis } from "../../kit/shared-rules.ts";
import { VaultIcon } from "../vault-icons.tsx";
import { PendingTeamVaultEndAdornment, VaultMembersData } from "../vault-members-data.tsx";

/**
 * Naming "only" as a type parameter lets `row` refer to that class in its nested selector. The
 * button is hidden by opacity, so it keeps its space and the row does not shift when hover or
 * focus reveals it.
 */
const useStyles = defineStyles<void, "only">()((_theme, _parameters, classes) => ({
  list: { display: "flex", flexDirection: "column", gap: 2, maxHeight: 225, overflowY: "auto" },
  row: { flexShrink: 0, [`&:hover .${classes.only}, &:focus-within .${classes.only}`]: { opacity: 1 } },
  allVaults: {
    "&& > span:first-of-type": { width: 20, margin: "0 7px 0 -3px", "& svg": { width: 20, height: 20 } },
  },
  content: { display: "flex", alignItems: "center", gap: 8 },
  name: ellipsis,
  only: { marginLeft: "auto", fontSize: 12, opacity: 0 },
  // The whole row is the control.
  mark: {
    padding: 0,
    pointerEvents: "none",
    "&&&.Mui-checked svg, &&&.MuiCheckbox-indeterminate svg": { color: "var(--button-accent)" },
  },
}));

/** This window's selection, and the way to change it for this window alone. */
function useVaultSelection() {
  const dispatch = useDispatch();
  const isPendingAccess = useSelector(isPendingAccessToTeamSelector);
  return {
    isPendingAccess,
    allIds: useSelector(vaultsSelector).map(({ id }) => id),
    selectedIds: useSelector(selectedVaultIdsSelector),
    // `ids` is the whole new selection, not a change to the old one. `by` has no effect on the
    // selection and only tells the usage event which control was used: "only" on the personal
    // vault reports one selected vault, with the personal and the only flags made from true.
    select(ids: VaultIds, by: "all" | "option" | "only") {
      dispatch(markLocal(selectVaults(ids)));
      dispatch(
        analytics("vaultFilterSelected", {
          numberOfSelectedVaults: ids.length,
          personalVaultSelected: toYesOrNo(ids.includes(PERSONAL_VAULT_ID)),
          allVaults: toYesOrNo(by === "all"),
          isOnly: toYesOrNo(by === "only"),
        }),
      );
      // An empty selection is followed by a second event, whose name depends on whether the user
      // still waits for access to the team.
      if (ids.length > 0) return;
      dispatch(analytics(isPendingAccess ? "noAccessScreenOpened" : "noVaultsSelectedScreenOpened"));
    },
  };
}

/**
 * The row already has the checkbox role and `aria-checked`. Hiding this one from assistive
 * technology and from the tab order avoids a second announcement and a second stop for the
 * keyboard.
 */
function Mark({ checked, indeterminate }: { checked: boolean; indeterminate?: boolean }) {
  return (
    <span aria-hidden>
      <Checkbox
        checked={checked}
        indeterminate={indeterminate}
        readOnly
        tabIndex={-1}
        className={useStyles().classes.mark}
      />
    </span>
  );
}

export function AllVaultsOption() {
  const { classes } = useStyles();
  const { allIds, selectedIds, select } = useVaultSelection();
  // With one or two vaults the entry is left out together with its separator.
  if (allIds.length <= 2) return null;
  // Only the counts are compared, which relies on the selected ids being distinct and all among
  // the listed vaults. Of three vaults, three selected give a check, one or two give the mixed
  // state, and none gives an empty box. A click on the mixed state selects all; only a full
  // selection is cleared.
  const areAll = selectedIds.length === allIds.length;
  const areSome = !areAll && selectedIds.length > 0;
  return (
    <>
      <MenuItem
        role="menuitemcheckbox"
        aria-checked={areSome ? "mixed" : areAll}
        icon={<VaultIcon />}
        selected={areAll}
        className={classes.allVaults}
        endAdornment={<Mark checked={areAll} indeterminate={areSome} />}
        onClick={() => select(areAll ? [] : allIds, "all")}
      >
        All vaults
      </MenuItem>
      <MenuSeparator />
    </>
  );
}

/**
 * The presentation role removes the list semantics, so that the options count as direct entries of
 * the menu around them.
 */
export function VaultPickerList() {
  const vaults = useSelector(vaultsSelector);
  return (
    <ul role="presentation" className={useStyles().classes.list}>
      {vaults.map((vault) => (
        <VaultFilterOption key={vault.id} vault={vault} />
      ))}
    </ul>
  );
}

function VaultFilterOption({ vault }: { vault: VaultRecord }) {
  const { classes } = useStyles();
  const { isPendingAccess, allIds, selectedIds, select } = useVaultSelection();
  const isTeam = useSelector(isTeamSelector);
  const members = useSelector(vaultsMembersSelector);
  const isSelected = selectedIds.includes(vault.id);
  // While access is pending, this holds for each vault except the personal one.
  const isPendingVault = isPendingAccess && !isPersonalVault(vault);

  // Gives the selection that a click leads to. While access is pending, rows do not toggle: a
  // pending vault leads to an empty selection and the personal one to all ids. Otherwise the vault
  // is taken out or appended: with [1, 2] selected, a click on 2 gives [1] and a click on 3 gives
  // [1, 2, 3].
  const toggled = (): VaultIds => {
    if (isPendingAccess) return isPendingVault ? [] : allIds;
    return isSelected ? selectedIds.filter((id) => id !== vault.id) : [...selectedIds, vault.id];
  };
  // Outside a team a click on the row changes nothing. An unnamed vault is still listed, as
  // "Unnamed".
  return (
    <MenuItem
      role="menuitemcheckbox"
      aria-checked={isSelected}
      icon={<VaultIcon />}
      selected={isSelected}
      className={classes.row}
      endAdornment={isPendingVault ? <PendingTeamVaultEndAdornment /> : <Mark checked={isSelected} />}
      onClick={() => isTeam && select(toggled(), "option")}
    >
      <span className={classes.content}>
        <span className={classes.name}>{vault.name || "Unnamed"}</span>
        {!isPendingVault && (
          <VaultMembersData
            variant="showOnlyCounter"
            vault={vault}
            membersCount={getVaultMembersNumber(vault, members)}
          />
        )}
        {!isPendingAccess && (
          <InlineButton
            color="accent"
            tabIndex={-1}
            className={classes.only}
            onClick={(event) => {
              // Without this the click would also reach the row, which toggles from the selection
              // of the same render: with [1, 2] selected, "only" on 2 would select [2] and the row
              // would then replace it by [1].
              event.stopPropagation();
              select([vault.id], "only");
            }}
          >
            only
          </InlineButton>
        )}
      </span>
    </MenuItem>
  );
}
