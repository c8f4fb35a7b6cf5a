/*
 * Draws vault names. A record or target state is first resolved to its vault through the Redux
 * state, then one presenter turns the vault into a single line of text. The other two components
 * only choose the vault and pass the rest of their props through.
 */
import { useSelector } from "react-redux";
import { PERSONAL_VAULT } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { vaultByConfigSelector } from "#shared/state/vaults.ts";
import { getVaultName, type Placed, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { Typography } from "../kit/text/typography.tsx";

/** The vault of a record or a target state. */
export const useVaultByConfig = (target: Placed | null | undefined) =>
  useSelector((state: RootState) => vaultByConfigSelector(state, target));

interface PresenterProps {
  variant?: "small";
  excludeSuffixForPredefinedVaults?: boolean;
  className?: string;
}

/** A vault's name on one line, in the colour of the text around it. */
export function VaultPresenter({
  vault,
  variant,
  className,
  ...naming
}: PresenterProps & { vault: VaultRecord }) {
  // After the named props are taken out, naming holds just excludeSuffixForPredefinedVaults, which
  // goes to getVaultName as its options. The result is also the title, so a name cut by the
  // ellipsis can still be read on hover.
  const name = getVaultName(vault, naming);
  return (
    <Typography
      component="span"
      variant={variant === "small" ? "body2" : "body1"}
      color="inherit"
      ellipsis
      title={name}
      className={className}
    >
      {name}
    </Typography>
  );
}

/**
 * A target that resolves to no vault, null included, is shown as personal. The vault prop comes
 * after the spread, so the spread can't replace it.
 */
export function VaultByConfigPresenter({ input, ...props }: PresenterProps & { input?: Placed | null }) {
  return <VaultPresenter {...props} vault={useVaultByConfig(input) ?? PERSONAL_VAULT} />;
}

export const PersonalVaultPresenter = (props: PresenterProps) => (
  <VaultPresenter {...props} vault={PERSONAL_VAULT} />
);
