/*
 * Supplies a form's pickers with their records from the store. A table pairs each kind of record
 * with two selectors, one over the vaults as a whole and one over the selected vaults. The hook
 * chooses between these two and a narrowing selector, going by its options and by the record that
 * surrounds the calling component.
 */
import { useSelector } from "react-redux";
import * as entities from "#shared/state/entity-selectors.ts";
import { type NarrowOptions, narrowSelectors } from "#shared/state/narrow-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { CredentialsOwner } from "#shared/vaults/credentials-placement.ts";
import { useMaybeInsideEntity } from "../kit/index.ts";

type Kind = keyof typeof narrowSelectors;
type Records<Name extends Kind> = ReturnType<(typeof narrowSelectors)[Name]>;
type Selector<Name extends Kind> = (state: RootState) => Records<Name>;

/**
 * The mapped type demands a pair for each key of narrowSelectors, so a kind added there does not
 * compile until it has its entry here.
 */
const selectors: { [Name in Kind]: { all: Selector<Name>; selected: Selector<Name> } } = {
  hosts: { all: entities.allHostsSelector, selected: entities.hostsSelector },
  groups: { all: entities.allGroupsSelector, selected: entities.groupsSelector },
  snippets: { all: entities.allSnippetsSelector, selected: entities.snippetsSelector },
  snippetsPackages: {
    all: entities.allSnippetsPackagesSelector,
    selected: entities.snippetsPackagesSelector,
  },
  identities: { all: entities.visibleIdentitiesSelector, selected: entities.selectedIdentitiesSelector },
  sshKey: { all: entities.sshKeysSelector, selected: entities.selectedSshKeysSelector },
  hardwareKey: { all: entities.hardwareKeysSelector, selected: entities.selectedHardwareKeysSelector },
};

/** The records that a picker offers: inside a record those that it may refer to, else those of the selected vaults. */
export function useEntitySelector<Name extends Kind>(
  kind: Name,
  options: NarrowOptions & { allVaults?: boolean } = {},
): Records<Name> {
  const inside = useMaybeInsideEntity<CredentialsOwner>();
  return useSelector((state: RootState) => {
    // This wins even inside a record, and the narrowing options then have no effect. They count
    // only in the call to narrowSelectors.
    if (options.allVaults) return selectors[kind].all(state);
    return inside
      ? (narrowSelectors[kind](state, inside, options) as Records<Name>)
      : selectors[kind].selected(state);
  });
}
