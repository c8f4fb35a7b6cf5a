/*
 * Offers, for a given record, the records of each kind that belong to the same vault. `narrow`
 * builds one selector for each kind, and those for identities and keys can first move the lookup
 * to another place according to the record's sharing mode.
 */
import { createSelector } from "@reduxjs/toolkit";
import { vaultKeyOf } from "../records/vault.ts";
import { applySharingMode, type CredentialsOwner } from "../vaults/credentials-placement.ts";
import type { Placed } from "../vaults/vault-record.ts";
import {
  allGroupsSelector,
  allHostsSelector,
  allSnippetsPackagesSelector,
  allSnippetsSelector,
  hardwareKeysSelector,
  sshKeysSelector,
  visibleIdentitiesSelector,
} from "./entity-selectors.ts";
import type { RootState } from "./root-reducer.ts";
import { defaultTeamKeySelector } from "./vaults.ts";

export interface NarrowOptions {
  /** Keys and identities of the record's own vault, as a proxy takes them. */
  ignoreCredentialsMode?: boolean;
}

function narrow<Kind extends Placed>(selectAll: (state: RootState) => Kind[], areCredentials = false) {
  // The vault key is an input of the memoised selector, so the filtered list is reused while the
  // records, the default key and the asked key stay the same.
  const ofKey = createSelector(
    [selectAll, defaultTeamKeySelector, (_: RootState, key: number | null) => key],
    (records, defaultKey, key) => records.filter((record) => vaultKeyOf(record, defaultKey) === key),
  );
  return (state: RootState, record: CredentialsOwner, options?: NarrowOptions): Kind[] => {
    // Only credential kinds follow the sharing mode, and `ignoreCredentialsMode` switches that off
    // for one call.
    const place = areCredentials && !options?.ignoreCredentialsMode ? applySharingMode(record) : record;
    return ofKey(state, vaultKeyOf(place, defaultTeamKeySelector(state)));
  };
}

/** By kind, the records that a given record may refer to: those of its vault. */
export const narrowSelectors = {
  hosts: narrow(allHostsSelector),
  groups: narrow(allGroupsSelector),
  snippets: narrow(allSnippetsSelector),
  snippetsPackages: narrow(allSnippetsPackagesSelector),
  identities: narrow(visibleIdentitiesSelector, true),
  sshKey: narrow(sshKeysSelector, true),
  hardwareKey: narrow(hardwareKeysSelector, true),
};
