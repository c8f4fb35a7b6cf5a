/*
 * Counts hosts, keys, identities and snippets for each vault, and draws the icon of a kind. One
 * memoized selector counts for all listed vaults together and runs again when one of its five
 * inputs changes, so components that ask for different vaults share the result.
 */
import { createSelector } from "@reduxjs/toolkit";
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { vaultsSelector } from "#shared/state/vaults.ts";
import { inVault, type Placed, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { entityIcons } from "../../kit/index.ts";
import type { CountedKind } from "../counted-kinds.ts";

type RecordCounts = Record<CountedKind, number>;

const recordCountsSelector = createSelector(
  [
    vaultsSelector,
    (state: RootState) => state.entities.hosts,
    (state: RootState) => state.entities.sshKeys,
    (state: RootState) => state.entities.identities,
    (state: RootState) => state.entities.snippets,
  ],
  (vaults, hosts, sshKeys, identities, snippets) =>
    new Map(
      vaults.map((vault): [number | null, RecordCounts] => {
        // Goes through all records of a kind for each vault, with inVault deciding where a record
        // belongs.
        const count = (records: readonly Placed[]) =>
          records.filter((record) => inVault(record, vault)).length;
        // Identities that are not visible are left out: of 5 with 2 hidden, 3 are counted.
        const identity = count(identities.filter(({ is_visible }) => is_visible));
        return [vault.id, { host: count(hosts), sshKey: count(sshKeys), identity, snippet: count(snippets) }];
      }),
    ),
);

/** Undefined for a vault whose records the user does not have. */
export const useRecordCounts = (vault: VaultRecord) => useSelector(recordCountsSelector).get(vault.id);

/**
 * The drawing is put into a capitalised variable because JSX needs one to render a component.
 */
export function KindIcon({ kind, size }: { kind: CountedKind; size: number }) {
  const Drawing = entityIcons[kind]!.icon;
  return <Drawing width={size} height={size} />;
}
