/*
 * Stands where a list of records would be and tells the user why there is none. It normally asks
 * for a vault to be picked; during the move to a team it shows the no-access screen instead, whose
 * module is imported dynamically.
 */
import { useSelector } from "react-redux";
import { selectIsTransitioningToTeam } from "#shared/state/onboardings.ts";
import { selectDefaultTeamVault } from "#shared/state/vaults.ts";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { EmptyListScreen } from "../lists/empty-list-screen.tsx";
import { VaultIcon } from "./vault-icons.tsx";

const TeamVaultNoAccessScreen = loadOnFirstUse(
  async () => (await import("./team-vault-no-access-screen.tsx")).TeamVaultNoAccessScreen,
);

/** Replaces a screen of records while `showVaultsEmptyScreenSelector` holds. */
export function NoVaultsSelectedScreen() {
  const isWaiting = useSelector(selectIsTransitioningToTeam);
  const teamVault = useSelector(selectDefaultTeamVault);
  // Both are needed: the no-access screen takes the vault as a prop, so without a default team
  // vault the general message stays.
  if (isWaiting && teamVault) return <TeamVaultNoAccessScreen teamVault={teamVault} />;
  return (
    <EmptyListScreen
      icon={VaultIcon}
      title="No vaults selected"
      text="Please select at least one vault in the vault picker."
    />
  );
}
