/*
 * Renders the history entries that sortedLogsSelector has filtered and sorted, or an empty screen
 * when there are none. A missing vault selection is handled first, then an empty list, whose
 * wording depends on whether the one selected vault has logs enabled. Coming on screen also
 * requests the log file statuses.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { areSessionLogsEnabled } from "#shared/connecting/session-log-data.ts";
import { getLogFileStatuses } from "#shared/state/history.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  logSettingsSelector,
  selectedVaultsSelector,
  showVaultsEmptyScreenSelector,
} from "#shared/state/vaults.ts";
import { EmptyListScreen } from "../lists/empty-list-screen.tsx";
import { NoVaultsSelectedScreen } from "../vaults/no-vaults-selected-screen.tsx";
import { SessionLogIcon } from "./log-icons.tsx";
import { LogsList } from "./logs-list.tsx";
import { sortedLogsSelector } from "./logs-selectors.ts";

/** The past and running connections of the selected vaults. A click on one replays its log. */
export function LogsScreen({ onScreen }: { onScreen: boolean }) {
  const dispatch = useDispatch();
  const hasNoVault = useSelector(showVaultsEmptyScreenSelector);
  const logs = useSelector(sortedLogsSelector);
  useEffect(() => {
    // The effect depends on onScreen, so each change from false to true requests the statuses and
    // counts an opening again, while a hidden screen does neither.
    if (!onScreen) return;
    dispatch(getLogFileStatuses.request());
    dispatch(analytics("logsScreenOpened"));
  }, [onScreen, dispatch]);

  if (hasNoVault) return <NoVaultsSelectedScreen />;
  return logs.length > 0 ? <LogsList logs={logs} /> : <LogsEmptyScreen />;
}

/**
 * True for exactly one selected vault with logs off. With two selected, others has length 1 and
 * the general text appears, since the specific one speaks of a single vault.
 */
function isOnlyVaultUnrecorded(state: RootState): boolean {
  const [only, ...others] = selectedVaultsSelector(state);
  if (!only || others.length > 0) return false;
  return !areSessionLogsEnabled(only.encryptionKeyId, logSettingsSelector(state));
}

function LogsEmptyScreen() {
  return useSelector(isOnlyVaultUnrecorded) ? (
    <EmptyListScreen
      icon={SessionLogIcon}
      title="Logs are disabled for the selected vault"
      text="Enable logs for this vault in settings."
    />
  ) : (
    <EmptyListScreen
      icon={SessionLogIcon}
      title="Logs will appear here"
      text="Connection logs are records of your activity during an SSH session."
    />
  );
}
