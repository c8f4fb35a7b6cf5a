/*
 * Turns a dispatch function into the commands behind the vault buttons. Both open the settings
 * window at its vaults page; adding also dispatches the id that stands for a new vault, after the
 * window has been requested.
 */
import type { Dispatch } from "@reduxjs/toolkit";
import { analytics } from "#shared/actions/analytics.ts";
import { setSelectIdFromOutside } from "#shared/actions/vaults.ts";
import { NEW_VAULT_ID } from "#shared/records/vault.ts";
import { openSettingsWindow } from "#shared/state/navigation.ts";

const VAULTS_PAGE = "/vaults";

/** What "Add vault" and "Manage vaults" do, wherever they stand. */
export const newVaultCommands = (dispatch: Dispatch) => ({
  onNewVault(source: string, teamRole: string | undefined): void {
    // Without a team role only the usage event is left out; the window opens all the same.
    if (teamRole)
      dispatch(analytics("newVaultButtonPressed", { newVaultSource: source, eventTeamRole: teamRole }));
    dispatch(openSettingsWindow(VAULTS_PAGE));
    dispatch(setSelectIdFromOutside(NEW_VAULT_ID));
  },
  onManageVaults(): void {
    dispatch(analytics("manageVaultsButtonPressed"));
    dispatch(openSettingsWindow(VAULTS_PAGE));
  },
});
