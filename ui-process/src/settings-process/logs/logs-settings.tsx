/*
 * Lists the vaults with a drop-down that turns log recording on or off for each. The hook below
 * holds the busy vault and the error text, while the choices themselves come from the store, so a
 * drop-down moves only when the stored setting does. Enabling goes straight to the request;
 * disabling passes through a confirmation dialog first, which runs the same request.
 */
import { useEffect, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { updateVaultLogSettings } from "#shared/actions/team.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { getLogFileStatuses } from "#shared/state/history.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { logSettingsSelector, selectVaultWithMembersMap } from "#shared/state/vaults.ts";
import { isDefaultVault, isPersonalVault, type VaultRecord } from "#shared/vaults/vault-record.ts";
import {
  SettingsSection,
  SettingsTabContent,
  SettingsText,
  SettingsTitle,
} from "../../base/settings/settings-layout.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { ErrorWarning } from "../../kit/layout/hint.tsx";
import { DropDown } from "../../kit/selectors/drop-down.tsx";
import { confirmDisablingLogs } from "./disable-logs-dialog.tsx";
import { VaultRow } from "./vault-row.tsx";

/**
 * Ten seconds, in milliseconds, before an error text clears itself.
 */
const ERROR_MS = 10_000;

const useStyles = defineStyles()({
  list: {
    display: "grid",
    gridTemplateColumns: "minmax(0, 1fr)",
    gap: 12,
    margin: 0,
    padding: "16px 0 0",
    borderTop: "1px solid var(--border-light)",
    listStyle: "none",
    // The buttons' texts, not their edges, line up with the page's other sections.
    "& > li": { marginRight: -8 },
  },
  error: { "& [role=alert]": { marginTop: 16 }, "& [role=alert] *": { color: "var(--text-error)" } },
});

const labelOf = (enabled: boolean) => (enabled ? "Enabled" : "Disabled");

/** Turns the recording of sessions on and off for each vault. */
export function LogsSettings() {
  const { classes } = useStyles();
  const settings = useSelector(logSettingsSelector);
  const vaults = useSelector(selectVaultWithMembersMap);
  const { busyVaultId, error, choose } = useLogRetention();
  return (
    <SettingsTabContent>
      <SettingsSection>
        <SettingsTitle>Log retention</SettingsTitle>
        <SettingsText>Control how logs are stored in your vaults.</SettingsText>
        <div>
          <ul aria-label="Logs settings list" className={classes.list}>
            {settings.map(({ vault_id, enabled }) => {
              const vault = vaults.get(vault_id)!;
              // Strict equality matters: undefined means that no vault is busy, while null is the
              // id of the personal vault. A loose comparison would show that vault as busy all the
              // time.
              const isBusy = busyVaultId === vault_id;
              return (
                <li key={vault_id} aria-label={vault.name}>
                  <VaultRow vault={vault}>
                    {isBusy && <CircularProgress size={14} />}
                    <DropDown
                      value={enabled}
                      choices={[true, false].map((value) => ({ value, name: labelOf(value) }))}
                      disabled={isBusy || !vault.permissions.has("editVaultSettings")}
                      onChange={(value) => value !== enabled && choose(vault, value)}
                    />
                  </VaultRow>
                </li>
              );
            })}
          </ul>
          <ErrorWarning className={classes.error} enter={error !== ""} errorMessage={error} />
        </div>
      </SettingsSection>
    </SettingsTabContent>
  );
}

/**
 * Keeps the state of the page's changes and makes them. It uses the store itself instead of
 * selectors, so change can read the state as it is when the request starts.
 */
function useLogRetention() {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  /** Null is the personal vault. */
  const [busyVaultId, setBusyVaultId] = useState<number | null>();
  const [error, setError] = useState("");
  useEffect(() => {
    store.dispatch(getLogFileStatuses.request());
    store.dispatch(analytics("logsSettingsScreenOpened"));
  }, [store]);
  useEffect(() => {
    if (!error) return;
    // The third argument is what setError receives, so the timer empties the text. A new text or
    // leaving the page cancels the old timer, and each error gets its full time.
    const timer = setTimeout(setError, ERROR_MS, "");
    return () => clearTimeout(timer);
  }, [error]);

  async function change(vaultId: number | null, enabled: boolean): Promise<void> {
    // Looked up afresh, because the confirmation dialog may have been open for a while and the
    // vault can be gone by now; then nothing is sent.
    const vault = selectVaultWithMembersMap(store.getState()).get(vaultId);
    if (!vault) return;
    setBusyVaultId(vaultId);
    try {
      // Waits for the request to finish, which keeps the row's progress circle, and the dialog
      // when disabling, in place until then.
      await dispatchRequest(runner, updateVaultLogSettings, { vaultId, enabled });
    } catch {
      // Caught here and not passed on, so the dialog that awaits this function can still close.
      // The text then appears under the list.
      setError(`Couldn't ${enabled ? "enable" : "disable"} logs in ${vault.name}`);
    }
    setBusyVaultId(undefined);
    const properties = { vaultType: typeOf(vault), logsRetentionPolicy: labelOf(enabled) };
    store.dispatch(analytics("logsRetentionPolicyChanged", properties));
  }

  function choose(vault: VaultRecord, enabled: boolean): void {
    // Clears the last error at once. This also lets the same text count as a change when the next
    // attempt fails, which starts its timer again.
    setError("");
    if (enabled) return void change(vault.id, true);
    // Saying no rejects the promise, and swallow is there for that case. Nothing has been sent by
    // then, so the drop-down still shows the stored value.
    confirmDisablingLogs({ vault, disable: () => change(vault.id, false) }).catch(
      UserCancelDialogueError.swallow,
    );
  }
  return { busyVaultId, error, choose };
}

/**
 * The personal vault is tested first; of the others, the default one counts as "Team" and the rest
 * as "Shared". The words go into analytics and are not shown on the page.
 */
function typeOf(vault: VaultRecord): string {
  if (isPersonalVault(vault)) return "Personal";
  return isDefaultVault(vault) ? "Team" : "Shared";
}
