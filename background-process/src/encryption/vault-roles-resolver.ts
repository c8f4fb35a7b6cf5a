import type { HttpError } from "#shared/errors.ts";
import type { KeyManager, TeamOptions } from "./key-manager.ts";
import type { VaultKeyMap } from "./vault-key-map.ts";

/** It cannot be determined right now which vaults the user may open. */
type Unresolved =
  { status: "vaults setup incomplete"; reason: unknown } | { status: "unknown state"; reason: HttpError };

export type VaultRoles =
  { status: "has vaults"; roles: VaultKeyMap<string> } | { status: "no vaults"; roles: null } | Unresolved;

/** Which team vaults the user can open on this device, and in which role. */
export class VaultRolesResolver {
  #keyManager: KeyManager;

  constructor(keyManager: KeyManager) {
    this.#keyManager = keyManager;
  }

  async getVaultRoles(userId: number, team: TeamOptions): Promise<VaultRoles> {
    const keyRing = await this.#keyManager.getKeyRingStatus(userId, team);
    switch (keyRing.status) {
      case "has vaults":
        return { status: "has vaults", roles: keyRing.vaults.mapValues(({ role }) => role) };
      case "no vaults":
        return { status: "no vaults", roles: null };
      default:
        return keyRing;
    }
  }
}
