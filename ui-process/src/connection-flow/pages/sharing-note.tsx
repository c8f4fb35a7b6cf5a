import type { VaultConfig } from "#shared/records/vault.ts";
import { getVaultName, insidePersonalVault } from "#shared/vaults/vault-record.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { useVaultByConfig } from "../../vaults/vault-presenters.tsx";

/** Says who gets a secret that is saved in this place, if that is anybody but the user. */
export function SharingNote({ secret, place }: { secret: string; place: VaultConfig }) {
  const vault = useVaultByConfig(place);
  if (!vault || insidePersonalVault(place)) return null;
  return (
    <Typography variant="body2" color="secondary">
      Saving shares the {secret} with everybody in {getVaultName(vault)}.
    </Typography>
  );
}
