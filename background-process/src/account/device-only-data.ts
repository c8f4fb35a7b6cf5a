import type { DeviceOnlyData, UnsentData } from "#shared/actions/account.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import type { StoredRow } from "../storage/collections/sync-model.ts";
import type { ApiFacade } from "./api-facade.ts";

/** Counts in the store, since the windows have no records before the sign-in. */
export function findDeviceOnlyData({ store, settings }: ApiFacade): DeviceOnlyData {
  const { identitiesRepository, cloudConfigRepository } = store;
  const isSyncingKeys = settings.isSyncingKeys();
  const isHeldBack = (row: StoredRow) => !isSyncingKeys && vaultKeyOf(row) === null;
  const keys: UnsentData = [
    { count: store.sshKeysRepository.countOf(isHeldBack), singular: "key", plural: "keys" },
    {
      count: identitiesRepository.countOf((row) => isHeldBack(row) && row.is_visible === true),
      singular: "identity",
      plural: "identities",
    },
    {
      count: identitiesRepository.countOf((row) => isHeldBack(row) && row.is_visible !== true),
      singular: "login of a host",
      plural: "logins of hosts",
    },
  ];
  const others: UnsentData = [
    {
      count: store.workspaceTemplatesRepository.getMappedWorkspaceTemplates().length,
      singular: "saved workspace",
      plural: "saved workspaces",
    },
    {
      count: store.groupsRepository.countOf((group) => cloudConfigRepository.findByGroup(group) !== null),
      singular: "access key of a cloud integration",
      plural: "access keys of cloud integrations",
    },
    {
      count: store.historyCommandRepository.count(),
      singular: "command of the shell history",
      plural: "commands of the shell history",
    },
    // The next log-in makes others, which the servers do not know.
    {
      count: store.keyloomRepository?.countDeviceBoundPasskeys() ?? 0,
      singular: "Keyloom passkey",
      plural: "Keyloom passkeys",
    },
  ];
  return {
    list: [...keys, ...others].filter(({ count }) => count > 0),
    areKeysKept: keys.every(({ count }) => count === 0),
    sepKeys: store.getAllSepKeys().map(({ local_id }) => local_id!),
  };
}
