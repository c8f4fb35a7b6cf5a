/*
 * Edits an identity in a form laid over that of a host or group, and can link other records that
 * repeat the same login. The records to link are worked out once from the accepted suggestion, and
 * the user can take some of them out before saving. Saving stores the identity first, then links
 * the remaining records, and at last reports the identity to the form underneath. That form can
 * also trigger leaving or saving through the ref.
 */
import { type Ref, useEffect, useImperativeHandle, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { linkIdentity, setIdentity } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { Identity, type IdentityFields } from "#shared/records/identity.ts";
import { closeShowLinkedIdentitiesBanner, showLinkedIdentitiesBannerSelector } from "#shared/state/ui.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { type IdentitySubFormProps, useIdentityAutocomplete } from "../../credentials/index.ts";
import { EntitySubForm, useManualSaveForm } from "../../forms/index.ts";
import { leaveIfChanged, saveIfPossible } from "../../forms/slider/leave-form.ts";
import { Hint, InfoIcon, useMaybeInsideEntity } from "../../kit/index.ts";
import { IdentityFormContent, useIsIdentityValid } from "./identity-form-content.tsx";
import { initLinkedEntities, referenceTo } from "./link-entries.ts";
import { LinkedEntities, LinkedToCard } from "./linked-entities.tsx";

export interface IdentitySubFormHandle {
  /** Saves what was typed, or asks what becomes of it. */
  leave(): ReturnType<typeof leaveIfChanged>;
  /** Saves what can be saved, and asks nothing. */
  save(): void;
}

/** Edits an identity over the form of a host or group, and links the records that repeated its credentials. */
export function IdentitySubForm({
  ref,
  current,
  showBanner,
  disableKeyAttachment,
  onIdentityCreated,
  onClose,
}: IdentitySubFormProps & { ref?: Ref<IdentitySubFormHandle> }) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const isInsideEntity = useMaybeInsideEntity() !== undefined;
  const isBannerWanted = useSelector(showLinkedIdentitiesBannerSelector);
  const { current: opener, suggestion, setSuggestion } = useIdentityAutocomplete();
  // Computed on the first render and then kept, so the list does not shift while the user works on
  // it. It stays undefined without an opener or a suggestion, as when an existing identity is
  // simply edited.
  const [links] = useState(() => opener && suggestion && initLinkedEntities(opener, suggestion));
  // Holds the entityLocalPath of each record taken out. The open record never gets in here, as its
  // row has no button.
  const [unlinked, setUnlinked] = useState<readonly string[]>([]);
  // Drops the suggestion when the form goes away, so that it is not taken up by the next one.
  useEffect(() => () => setSuggestion(undefined), [setSuggestion]);

  const isLinked = (entity: Host | Group) => !unlinked.includes(entity.entityLocalPath);
  async function link(identity: IdentityFields): Promise<void> {
    if (!links) return;
    // Filters by record and not by protocol: a host listed for both SSH and Telnet is kept or left
    // out as a whole.
    const entities = links.entries
      .filter(({ entity }) => isLinked(entity))
      .map(({ entity, path }) => ({ entity: referenceTo(entity), path }));
    // The first entry belongs to the open record and has the protocol for which the suggestion was
    // accepted. A failure ends in a notice and is not thrown on, because the identity is stored by
    // then and the form should still close as saved.
    await dispatchRequest(runner, linkIdentity, {
      data: { identity, entities },
      identityPathName: links.entries[0]!.path,
    }).catch(() =>
      dispatch(
        failureNotice(
          "The identity was saved, but not linked",
          "The other hosts keep their own credentials.",
        ),
      ),
    );
  }

  const form = useManualSaveForm<Identity>({
    entity: current,
    EntityClass: Identity,
    getIsValidForSaving: useIsIdentityValid(),
    // Linking is part of the save, so that "Save" stays busy until it is done.
    async saveEntity(identity) {
      // The stored record is what gets linked, since a new identity has no local_id before this
      // request returns.
      const saved = await dispatchRequest(runner, setIdentity, identity);
      await link(saved);
      return saved;
    },
  });

  // Given no dependency list, the handle is renewed on every render, so leave and save work on the
  // current form and not on that of the first render.
  useImperativeHandle(ref, () => ({ leave: () => leaveIfChanged(form), save: () => saveIfPossible(form) }));

  // One row per record, although a record may have two entries. With entries for host A by SSH,
  // host A by Telnet and host B by SSH, the map holds A and B. It keeps the order of insertion, so
  // the open record stays at index 0.
  const owners = new Map(links?.entries.map(({ entity }) => [entity.entityLocalPath, entity]));
  const rows = [...owners].map(([path, entity], index) => ({
    entity,
    isLinked: isLinked(entity),
    // The first one is the record whose form is open.
    onToggle:
      index === 0
        ? undefined
        : () =>
            setUnlinked(isLinked(entity) ? [...unlinked, path] : unlinked.filter((each) => each !== path)),
  }));
  // The card with the rows needs at least two of them, since a single row would be the open record
  // itself. When the open record repeated the login in its other protocol too, onSaved passes that
  // on, so that the form underneath can fill both. A change of vault also clears the SSH key.
  return (
    <EntitySubForm
      form={form}
      title={current.local_id === null ? "New Identity" : "Edit Identity"}
      onChangeVault={isInsideEntity ? null : (vault) => form.updateForm({ ...vault, ssh_key: null })}
      onSaved={(identity) => onIdentityCreated({ identity, saveToSecondConfig: links?.hasSecondConfig })}
      onClose={onClose}
    >
      {showBanner && isBannerWanted && (
        <Hint
          color="promo"
          size="medium"
          icon={InfoIcon}
          title="One login for many hosts"
          body="Change the identity later, and every linked host and group follows."
          onClose={() => dispatch(closeShowLinkedIdentitiesBanner())}
        />
      )}
      <IdentityFormContent form={form} opener={opener} disableKeyAttachment={disableKeyAttachment} />
      {current.local_id !== null && <LinkedEntities identity={form.baseEntity} />}
      {rows.length > 1 && <LinkedToCard rows={rows} />}
    </EntitySubForm>
  );
}
