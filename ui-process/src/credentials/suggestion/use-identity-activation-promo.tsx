/*
 * Decides whether the login typed into a form is repeated elsewhere, and offers to turn it into
 * one Keychain identity. The hook requests fresh suggestions, searches them for other records with
 * the same login, and publishes to the store whether an offer is due. Accepting the offer puts the
 * affected records into the autocomplete context and passes a prepared identity to the caller. The
 * caller gets both a banner and an icon to place, and the stored variant decides which of them
 * shows.
 */
import { mdiAccountPlusOutline } from "@mdi/js";
import { useEffect, useMemo } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { allGroupsSelector, allHostsSelector } from "#shared/state/entity-selectors.ts";
import { assembleAutocompleteSuggestions } from "#shared/state/identity-suggestions.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { identityPromoSelector, transformIdentityBannerToIcon } from "#shared/state/ui.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { FieldButton, getStoredEntity, SuggestionBanner } from "../../forms/index.ts";
import { createPathIcon } from "../../kit/index.ts";
import type { CredentialsCardProps } from "../card/card-props.ts";
import { keyOf } from "../credential-kinds.ts";
import { keychainForms } from "../keychain-forms.ts";
import { findReusedCredentials } from "./find-reused-credentials.ts";
import { useIdentityAutocomplete } from "./identity-autocomplete-context.tsx";
import { updateIdentityBanner } from "./identity-promo-state.ts";

const NewIdentityIcon = createPathIcon("NewIdentityIcon", mdiAccountPlusOutline);

interface PromoInputs extends Pick<CredentialsCardProps, "root" | "path" | "identity" | "disabled"> {
  /** Gets the Keychain identity to be, filled with the typed credentials. */
  onCreate: (identity: Identity) => void;
}

/** Suggests one Keychain identity for credentials that several records repeat: as a banner, or as an icon. */
export function useIdentityActivationPromo({ root, path, identity, disabled, onCreate }: PromoInputs) {
  const { dispatch, getState } = useStore<RootState>();
  const runner = useWorkflows();
  const { setSuggestion } = useIdentityAutocomplete();
  const { variant } = useSelector(identityPromoSelector);
  const suggestions = useSelector((state: RootState) => state.identitySuggestions.suggestions);
  // Without a form for identities there is nowhere to finish the offer, so neither the request nor
  // the suggestion is made.
  const isOffered = keychainForms.IdentitySubForm !== undefined && !disabled;
  const hosts = useSelector(allHostsSelector);
  const groups = useSelector(allGroupsSelector);
  const own = identity.current;

  // Runs on mount and again when the offer becomes possible. A failure is only logged, so the form
  // stays usable with the suggestions already in the store.
  useEffect(() => {
    if (!isOffered) return;
    dispatchRequest(runner, assembleAutocompleteSuggestions, undefined).catch((error) =>
      logger.exception("Cannot look for reused credentials", error),
    );
  }, [runner, isOffered]);

  // The records are built anew for each keystroke in the form, so the search depends on their values instead.
  const login = JSON.stringify([
    own && [own.is_visible, own.username, own.password, own.keyloom_mode, keyOf(own)?.entityLocalPath],
    root.local_id,
    root.parentGroups[0]?.local_id,
    applySharingMode(root),
  ]);
  // The login string stands in for root and own among the dependencies. A value that the search
  // starts to read from either of them must be added to that string, or the memo would return an
  // outdated result.
  const { others, count } = useMemo(() => {
    const others = findReusedCredentials(suggestions, [...hosts, ...groups], root, path, own);
    // A record that repeats the login under both protocols has two entries but counts once, and
    // the open record adds one. A single host matched under ssh and telnet thus gives two entries
    // and a count of 2.
    return { others, count: new Set(others.map(({ type, local_id }) => `${type}/${local_id}`)).size + 1 };
  }, [suggestions, hosts, groups, path, login]);
  const isDue = isOffered && count > 1;

  const configLocalId = root[`${path}_config`]?.local_id;
  // When the settings or the protocol change, the cleanup runs first with the old values and
  // resets their entry, then the new entry is written. Unmounting resets it as well, so no closed
  // form leaves an "opened" state behind.
  useEffect(() => {
    const config = { configType: path, configLocalId };
    dispatch(updateIdentityBanner({ ...config, bannerOpenState: isDue ? "opened" : "closed" }));
    return () => void dispatch(updateIdentityBanner({ ...config, bannerOpenState: "not defined" }));
  }, [dispatch, path, configLocalId, isDue]);

  const create = (newIdentityOrigin: string) => {
    if (!own) return;
    // Records are looked up at the moment of the click, and those no longer in the store are left
    // out. The path here is the one where that record holds the login, which may differ from the
    // path of this form.
    const entities = others.flatMap(({ type, local_id, path }) => {
      const entity = getStoredEntity<Host | Group>(getState(), { entityName: type, local_id });
      return entity ? { entity, path } : [];
    });
    // The suggestion keeps the identity as typed, while the caller gets a copy. In that copy the
    // later values win: the placement derived from root replaces the identity's own, and
    // is_visible becomes true.
    setSuggestion({ entities, identityPathName: path, identity: own });
    onCreate(new Identity({ ...own, ...applySharingMode(root), is_visible: true }).prepareForDuplicate());
    dispatch(analytics("newIdentityButtonPressed", { newIdentityOrigin }));
  };

  // Built on every render and hidden through its open prop. The icon below is left out entirely
  // when it is not due.
  const banner = (
    <SuggestionBanner
      open={isDue && variant === "banner"}
      count={count}
      subject="credentials"
      advice="Merge them for easy updates."
      action="Create an identity"
      onAccept={() => create("Identity Activation Banner")}
      onShown={() =>
        dispatch(
          analytics("activationBannerShown", { entity: "Identity", numberOfLinkedElements: others.length }),
        )
      }
      onClose={() => {
        dispatch(transformIdentityBannerToIcon());
        dispatch(analytics("activationBannerClosed", { entity: root.nameInAnalytic }));
      }}
    />
  );
  // The negative tabIndex keeps the button out of the Tab order, so the keyboard goes from field
  // to field without stopping here.
  const icon = isDue && variant === "icon" && (
    <FieldButton
      name="Create identity icon"
      tooltip="Create Identity"
      tabIndex={-1}
      onClick={() => create("Username Text Field")}
    >
      <NewIdentityIcon />
    </FieldButton>
  );
  return { banner, icon };
}
