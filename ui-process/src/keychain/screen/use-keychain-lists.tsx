/*
 * Computes what the keychain grid shows: the multi key, the keys and the identities as three
 * filtered lists with their presenters, and a flag for a screen that has nothing at all. Emptiness
 * is judged by the records before filtering, so a search without hits doesn't make the keychain
 * count as empty.
 */
import { createSelector } from "@reduxjs/toolkit";
import { useMemo } from "react";
import { useSelector } from "react-redux";
import { identityPresenter, keyPresenter } from "#shared/records/presenters.ts";
import {
  selectedHardwareKeysSelector,
  selectedIdentitiesSelector,
  selectedSshKeysSelector,
} from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { editableVaultsSelector, selectedVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { isDefaultVault } from "#shared/vaults/vault-record.ts";
import { getFilteredIdentities, getFilteredKeys, MultiKeyErrorMark } from "../../credentials/index.ts";
import { EntityLists, type Filters, filterBySearch, type Presenter } from "../../lists/index.ts";
import { useMultiKey } from "../multikey/use-multi-key.ts";
import type { KeychainEntity } from "./keychain-entities.ts";

/**
 * The spread makes a new array each time it runs. Without the memoizing selector `useSelector`
 * would see a change after every store update, and the lists would be rebuilt for nothing.
 */
const keysSelector = createSelector(
  selectedSshKeysSelector,
  selectedHardwareKeysSelector,
  (sshKeys, hardwareKeys) => [...sshKeys, ...hardwareKeys],
);
/**
 * Decides whether the multi key is listed: at least one selected vault has to pass
 * `isDefaultVault`.
 */
const isTeamVaultSelected = (state: RootState) =>
  selectedVaultsSelector(state).some((vault) => isDefaultVault(vault));

/** The lists of the grid, each with the card of a record that is being made at its head. */
export function useKeychainLists(filters: Filters, newEntity: KeychainEntity | undefined) {
  const keys = useSelector(keysSelector);
  const identities = useSelector(selectedIdentitiesSelector);
  // Looks at the hardware keys of the whole store, so one that isn't among the selected records
  // still keeps the screen from counting as empty.
  const hasHardwareKeys = useSelector((state: RootState) => state.entities.hardwareKeys.length > 0);
  const editableVaults = useSelector(editableVaultsSelector);
  const { multiKey, presenter } = useMultiKey();
  const shownMultiKey = useSelector(isTeamVaultSelected) ? multiKey : undefined;

  const lists = useMemo(() => {
    // Takes the context menu from cards that have nothing stored yet and from those the user may
    // not update.
    const injector = (entity: KeychainEntity) => ({
      withoutContextMenu: entity.local_id === null || !canUpdate(entity, editableVaults),
    });
    const isNewIdentity = newEntity?.entityName === "identity";
    // The new card is added after filtering, so a search can't hide the record that is being made.
    // A new identity goes to the head of the identities, and a new record of another kind to the
    // head of the keys.
    const withNew = (isItsList: boolean, entities: KeychainEntity[]) =>
      newEntity && isItsList ? [newEntity, ...entities] : entities;
    return new EntityLists<KeychainEntity>([
      {
        listName: "MultiKeys",
        entities:
          shownMultiKey && filterBySearch(filters.search, presenter.label(shownMultiKey))
            ? [shownMultiKey]
            : [],
        presenter: presenter as Presenter<KeychainEntity>,
        // Sets no `withoutContextMenu`, so the vault check of the other two lists isn't applied to
        // the multi key.
        injector: () => ({ labelErrorIcon: <MultiKeyErrorMark /> }),
      },
      {
        listName: "Keys",
        entities: withNew(!isNewIdentity, getFilteredKeys(keys, filters)),
        presenter: keyPresenter,
        injector,
      },
      {
        listName: "Identities",
        entities: withNew(isNewIdentity, getFilteredIdentities(identities, filters)),
        presenter: identityPresenter,
        injector,
      },
    ]);
  }, [keys, identities, shownMultiKey, presenter, editableVaults, filters, newEntity]);

  const isEmpty = keys.length + identities.length === 0 && !hasHardwareKeys && !shownMultiKey && !newEntity;
  return { lists, isEmpty };
}
