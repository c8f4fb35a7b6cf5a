import { call, put } from "typed-redux-saga";
import { generateSshKey } from "#native/libvellmar/key-writer.ts";
import { analytics } from "#shared/actions/analytics.ts";
import {
  generateKey,
  linkIdentity,
  setIdentity,
  setSshKey,
  unlinkIdentity,
} from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { callRequest, serveRequests } from "#shared/actions/requests.ts";
import { getIdentityCredentialKinds } from "#shared/analytics/credentials.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { Identity, type IdentityFields } from "#shared/records/identity.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { assembleAutocompleteSuggestions } from "#shared/state/identity-suggestions.ts";
import { updateTeamMultiKeyUsername } from "#shared/state/multi-key.ts";
import { toPlainFailure } from "../plain-failure.ts";
import { publishRecords, serveRecordRequests } from "../records/serve-record-requests.ts";
import { serveRecordSaves } from "../records/serve-record-saves.ts";
import type { Store } from "../storage/store.ts";
import { linkToIdentity, unlinkFromIdentity } from "./identity-links.ts";

/** Makes and saves keys and identities. */
export function* serveKeychainRequests(store: Store): Workflow {
  yield* serveRecordSaves(store, setSshKey, {
    RecordClass: SshKey,
    recordOf: ({ entity }) => entity,
    getStored: (reference) => store.getSshKey(reference),
    *save(key, { context }): Workflow<SshKeyFields> {
      const former = key.local_id === null ? null : store.getSshKey(key);
      if ((former?.certificates.length ?? 0) > key.certificates.length) {
        yield* put(analytics("keychainItemDeleted", { type: "SSH Certificate" }));
      }
      const isNewSecurityKey = !former && key.keyVariant === "fido";
      yield* call(() => store.setSshKey(key));
      if (isNewSecurityKey) {
        const { keySource = "Pasted", wizardID, connectionID } = context ?? {};
        const properties = {
          type: "SSH Key",
          source: keySource,
          wizardID,
          connectionID,
          fido2BasedKey: "yes",
        };
        yield* put(analytics("keychainItemCreated", properties));
      }
      return store.getSshKey(key) ?? key;
    },
  });

  yield* serveRecordSaves(store, setIdentity, {
    RecordClass: Identity,
    recordOf: (identity) => identity,
    getStored: (reference) => store.getIdentity(reference),
    *save(identity): Workflow<IdentityFields> {
      const isNew = identity.local_id === null && identity.is_visible === true;
      yield* call(() => store.setIdentity(identity));
      if (isNew) {
        const credentials = getIdentityCredentialKinds(identity);
        yield* put(analytics("keychainItemCreated", { type: "Identity", source: "Pasted", credentials }));
      }
      return store.getIdentity(identity) ?? identity;
    },
  });

  yield* serveRequests(
    generateKey,
    function* ({ keygenOptions, entity }): Workflow<SshKeyFields> {
      const pair = yield* call(generateSshKey, keygenOptions);
      return yield* callRequest(setSshKey, { entity: new SshKey({ ...entity, ...pair }) });
    },
    toPlainFailure,
  );

  yield* serveRecordRequests(store, linkIdentity, function* ({ data }): Workflow<IdentityFields> {
    const identity = yield* call(() => linkToIdentity(store, data.identity, data.entities));
    // The suggestions are made from the published records.
    yield* publishRecords(store);
    yield* put(assembleAutocompleteSuggestions.request());
    return identity;
  });

  yield* serveRecordRequests(store, unlinkIdentity, ({ entity, identity }) =>
    unlinkFromIdentity(store, identity, entity),
  );

  yield* serveRecordRequests(store, updateTeamMultiKeyUsername, ({ local_id, username }) =>
    store.changeRecords(() => {
      const stored = store.multiKeysRepository.get({ local_id });
      if (!stored) throw new SafeToLogError("The team has no MultiKey");
      const multiKey = { ...stored, local_id, username };
      store.multiKeysRepository.save(multiKey);
      return new MultiKey(multiKey);
    }),
  );
}
