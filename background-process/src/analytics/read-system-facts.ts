/*
 * Collects the account facts that system analytics properties are made from. Record counts come
 * from the repositories, while sign-in, vaults and the Keyloom setup come from the Redux state
 * that the caller passes in.
 */
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { vaultsSelector } from "#shared/state/vaults.ts";
import type { Store } from "../storage/store.ts";
import type { SystemFacts } from "./system-properties.ts";

/**
 * Nothing is awaited between the reads, so the counts belong to one moment. Pass a current state,
 * since it isn't selected here. Missing Keyloom data is reported as a setup that isn't completed.
 */
export function readSystemFacts(store: Store, state: RootState): SystemFacts {
  const { hostsRepository, groupsRepository, snippetsRepository, snippetsPackagesRepository } = store;
  return {
    counts: {
      hosts: hostsRepository.count(),
      groups: groupsRepository.count(),
      snippets: snippetsRepository.count(),
      snippetPackages: snippetsPackagesRepository.count(),
      portForwardingRules: store.pfRulesRepository.count(),
      knownHosts: store.knownHostsRepository.count(),
      workspaceTemplates: store.workspaceTemplatesRepository.count(),
      uniqueTags: store.tagsRepository.countUniqueTags(),
      shared: {
        hosts: hostsRepository.countShared(),
        groups: groupsRepository.countShared(),
        snippets: snippetsRepository.countShared(),
        snippetPackages: snippetsPackagesRepository.countShared(),
      },
    },
    isSignedIn: isUserAuthorizedSelector(state),
    vaults: vaultsSelector(state),
    isKeyloomSetUpCompleted: state.keyloom.data?.isSetupCompleted ?? false,
  };
}
