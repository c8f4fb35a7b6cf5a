/*
 * Saves chosen known hosts as hosts, or removes them once the user has confirmed. Saving goes
 * through the workflow runner and shows the vault of each saved host, while removal dispatches an
 * action for stored entries and clears older ones from local storage.
 */
import type { Dispatch } from "@reduxjs/toolkit";
import { deleteKnownHosts, saveHost } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { Host } from "#shared/records/host.ts";
import type { KnownHost } from "#shared/records/known-host.ts";
import { addressOfKnownHost } from "#shared/records/known-host-names.ts";
import { requestConfirmDialog } from "../base/dialogs/promised-dialogs.ts";
import type { WindowStore } from "../forms/saving/window-saver.ts";
import { formatEntitiesCountsWithNumbers } from "../kit/index.ts";
import { showVaultOf } from "../vaults/index.ts";
import { OlderKnownHost } from "./older-known-hosts.ts";

/**
 * 1 gives "1 known host" and 3 gives "3 known hosts". Zero gives an empty string, because entries
 * that count nothing are left out, so callers need another wording for it.
 */
export const countKnownHosts = (count: number): string =>
  formatEntitiesCountsWithNumbers([{ count, singular: "known host", plural: "known hosts" }]);

export const isStored = (knownHost: KnownHost): knownHost is KnownHost & { local_id: number } =>
  knownHost.local_id !== null;

/** One host for each machine, however many of its keys were chosen. Each save stands alone. */
export async function saveAsHost(
  { store, runner }: WindowStore,
  knownHosts: readonly KnownHost[],
): Promise<void> {
  // Known hosts that yield no address are dropped here.
  const addresses = knownHosts.flatMap((knownHost) => addressOfKnownHost(knownHost) ?? []);
  // Keyed by address and port, so two keys of one machine on port 22 collapse into one entry,
  // while another port makes a second host.
  const machines = new Map(addresses.map((machine) => [`${machine.address} ${machine.port}`, machine]));
  // Never rejects on a failed save, so callers can't tell from the promise whether all were
  // stored.
  await Promise.allSettled(
    machines.values().map(async ({ address, port }) => {
      const host = new Host({ address, label: address, ssh_config: { port } });
      showVaultOf(store, await dispatchRequest(runner, saveHost, { host }));
    }),
  );
}

export function removeKnownHosts(dispatch: Dispatch, knownHosts: readonly KnownHost[]): Promise<unknown> {
  const remove = () => {
    const stored = knownHosts.filter(isStored);
    // The list can be empty when only older entries were chosen, and then nothing is dispatched.
    if (stored.length > 0) dispatch(deleteKnownHosts(stored));
    for (const knownHost of knownHosts) {
      if (knownHost instanceof OlderKnownHost) LocalStorage.removeDeprecatedHostHashItem(knownHost.hostnames);
    }
  };
  // The second handler sees only a rejection of the dialog. An error thrown by `remove` still
  // reaches the caller.
  return requestConfirmDialog({
    title: "Remove known host",
    text: `Are you sure you want to remove ${countKnownHosts(knownHosts.length)}?`,
    confirmButtonTitle: "Remove",
    buttonColor: "destructive",
  }).then(remove, UserCancelDialogueError.swallow);
}
