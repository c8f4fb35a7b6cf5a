import { createSelector } from "@reduxjs/toolkit";
import type { UnsentData } from "#shared/actions/account.ts";
import { identitiesSelector, sshKeysSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";

/** What is never sent to the account, so that no log-in brings it back. */
export const onlyOnThisDeviceSelector = createSelector(
  getSyncKeysAndIdentities,
  sshKeysSelector,
  identitiesSelector,
  (state: RootState) => state.entities.groups,
  (state: RootState) => state.entities.workspaceTemplates,
  (state: RootState) => state.entities.historyCommands,
  (isSyncingKeys, sshKeys, identities, groups, templates, commands) => {
    const personal = isSyncingKeys ? [] : identities.filter(insidePersonalVault);
    const visible = personal.filter(({ is_visible }) => is_visible);
    const keys: UnsentData = [
      {
        count: isSyncingKeys ? 0 : sshKeys.filter(insidePersonalVault).length,
        singular: "key",
        plural: "keys",
      },
      { count: visible.length, singular: "identity", plural: "identities" },
      { count: personal.length - visible.length, singular: "login of a host", plural: "logins of hosts" },
    ];
    const others: UnsentData = [
      { count: templates.length, singular: "saved workspace", plural: "saved workspaces" },
      {
        count: groups.filter(({ cloud_config }) => cloud_config).length,
        singular: "access key of a cloud integration",
        plural: "access keys of cloud integrations",
      },
      {
        count: commands.length,
        singular: "command of the shell history",
        plural: "commands of the shell history",
      },
    ];
    const areKeysKept = keys.every(({ count }) => count === 0);
    return { list: [...keys, ...others].filter(({ count }) => count > 0), areKeysKept };
  },
);
