/*
 * Shows the vault of a record either as a control under a title or as a card in a panel. Both
 * share one hook that reads from the store what is selected and whether it can be changed, and
 * both render nothing unless the user is authorized.
 */
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { canEditVaultDataSelector, defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import type { VaultRecord } from "#shared/vaults/vault-record.ts";
import { defineStyles, FormCard } from "../../kit/index.ts";
import {
  useVaultByConfig,
  VaultGhostSelect,
  type VaultSelectProps,
  VaultSingleSelect,
} from "../../vaults/index.ts";

type VaultFieldProps = Omit<VaultSelectProps, "selectedVault"> & { selectedVault?: VaultRecord };

const useStyles = defineStyles()({ card: { padding: 5 } });

function useVaultFormSelection({ entry, disabled, selectedVault }: VaultFieldProps) {
  const isVisible = useSelector(isUserAuthorizedSelector);
  const vaultOfEntry = useVaultByConfig(entry);
  const defaultVault = useSelector(defaultVaultToSaveSelector);
  const canEdit = useSelector((state: RootState) => canEditVaultDataSelector(state, entry));
  // A vault that is passed in wins over the entry's own, and the default comes last. The right to
  // edit is asked for the entry, not for the vault that ends up selected.
  return {
    isVisible,
    selectedVault: selectedVault ?? vaultOfEntry ?? defaultVault,
    disabled: !canEdit || Boolean(disabled),
  };
}

/** The record's vault under the title of a form. */
export function VaultFormControl(props: VaultFieldProps & { variant?: "terminal" }) {
  const { isVisible, ...selection } = useVaultFormSelection(props);
  // Spread after the props, so that the resolved vault and the stricter disabled replace the
  // passed ones.
  return isVisible && <VaultSingleSelect {...props} {...selection} />;
}

/** The record's vault as the first card of a panel. */
export function VaultFormCard(props: VaultFieldProps) {
  const { classes } = useStyles();
  const { isVisible, ...selection } = useVaultFormSelection(props);
  if (!isVisible) return null;
  return (
    <FormCard className={classes.card}>
      <VaultGhostSelect {...props} {...selection} />
    </FormCard>
  );
}
