import { useSelector } from "react-redux";
import { selectIsTransitioningToTeam } from "#shared/state/onboardings.ts";
import { selectDefaultTeamVault } from "#shared/state/vaults.ts";
import { EmptyListScreen } from "../lists/empty-list-screen.tsx";
import { TeamVaultNoAccessScreen } from "./team-vault-no-access-screen.tsx";
import { VaultIcon } from "./vault-icons.tsx";

/** Replaces a screen of records while `showVaultsEmptyScreenSelector` holds. */
export function NoVaultsSelectedScreen() {
  const isWaiting = useSelector(selectIsTransitioningToTeam);
  const teamVault = useSelector(selectDefaultTeamVault);
  if (isWaiting && teamVault) return <TeamVaultNoAccessScreen teamVault={teamVault} />;
  return (
    <EmptyListScreen
      icon={VaultIcon}
      title="No vaults selected"
      text="Please select at least one vault in the vault picker."
    />
  );
}
