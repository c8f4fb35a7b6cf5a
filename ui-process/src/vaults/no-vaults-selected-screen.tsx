import { EmptyListScreen } from "../lists/empty-list-screen.tsx";
import { VaultIcon } from "./vault-icons.tsx";

/** Replaces a screen of records while `showVaultsEmptyScreenSelector` holds. */
export function NoVaultsSelectedScreen() {
  return (
    <EmptyListScreen
      icon={VaultIcon}
      title="No vaults selected"
      text="Please select at least one vault in the vault picker."
    />
  );
}
