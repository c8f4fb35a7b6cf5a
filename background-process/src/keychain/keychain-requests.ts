import { call, put } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import { setIdentity, setSshKey } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { getIdentityCredentialKinds } from "#shared/analytics/credentials.ts";
import { Identity, type IdentityFields } from "#shared/records/identity.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Saves keys and identities. */
export function* serveKeychainRequests(store: Store): Workflow {
  yield* serveRecordRequests(store, setSshKey, function* ({ entity, context }): Workflow<SshKeyFields> {
    const key = new SshKey(entity);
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
  });

  yield* serveRecordRequests(store, setIdentity, function* (fields): Workflow<IdentityFields> {
    const identity = new Identity(fields);
    const isNew = identity.local_id === null && identity.is_visible === true;
    yield* call(() => store.setIdentity(identity));
    if (isNew) {
      const credentials = getIdentityCredentialKinds(identity);
      yield* put(analytics("keychainItemCreated", { type: "Identity", source: "Pasted", credentials }));
    }
    return store.getIdentity(identity) ?? identity;
  });
}
