import { call } from "typed-redux-saga";
import * as requests from "#shared/actions/keyloom.ts";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import { hasStatus } from "#shared/failure.ts";
import { fallbackDefaultKeyloomPasskeysType } from "#shared/records/passkey-types.ts";
import { toAuthFailure } from "../api/account-failure.ts";
import { certifySecurityKeysAnew, generateCAKey } from "./generate-keys.ts";
import { failure, toCreationFailure } from "./keyloom-failures.ts";
import {
  callAsUser,
  cleanUpKeyloomData,
  type KeyloomParts,
  publishKeyloom,
  refreshKeyloom,
} from "./keyloom-state.ts";

/** Serves the requests that make, read, change and delete the identity and its CA key. */
export function* serveIdentityRequests(parts: KeyloomParts): Workflow {
  const { facade, calls } = parts;

  function* update(changes: BodyOf<"updateKeyloom">) {
    yield* callAsUser(calls.updateKeyloom, changes);
    return yield* publishKeyloom(parts);
  }

  yield* serveRequests(
    requests.fetchKeyloom,
    function* () {
      const identity = yield* refreshKeyloom(parts);
      return { needToGenerateCA: identity?.ca_private_key === "" };
    },
    (error, code) => ({
      ...failure("Unable to fetch Keyloom data")(error, code),
      ...(hasStatus(error, 404) && { status: 404 }),
    }),
  );
  yield* serveRequests(
    requests.setupKeyloom,
    function* ({ username, wizard_id }) {
      const caKey = yield* callRequest(requests.generateKeyloomCAKey, undefined);
      const sealedKey = yield* callRequest(requests.encryptKeyloomCAKey, caKey);
      const default_passkey_type = fallbackDefaultKeyloomPasskeysType;
      // Passkeys that are known here are of an identity that ended with the user's former account. The answer replaces them.
      const { securityPasskeys } = calls.repository.getCombinedData();
      const taken = yield* call(certifySecurityKeysAnew, securityPasskeys, caKey.ca_private_key, username);
      yield* callAsUser(calls.createKeyloom, {
        ...{ username, ...sealedKey, default_passkey_type, wizard_id },
        ...(taken.length > 0 && { security_key_bound_keys: taken }),
      });
      return yield* publishKeyloom(parts);
    },
    toCreationFailure,
  );
  yield* serveRequests(
    requests.markKeyloomSetupAsCompleted,
    ({ wizard_id }) => update({ is_setup_completed: true, wizard_id }),
    failure(
      "Unable to mark Keyloom setup as completed",
      "Unable to send request to mark Keyloom setup as completed",
    ),
  );
  yield* serveRequests(
    requests.changeKeyloomDefaultPasskeysType,
    ({ type, wizard_id }) => update({ default_passkey_type: type, wizard_id }),
    failure("Unable to change the default passkey type"),
  );
  yield* serveRequests(
    requests.deleteKeyloom,
    function* ({ password }): Workflow {
      // Not from the cache, which would answer without looking at the password.
      const { token } = yield* call(() => facade.getSecurityToken(password));
      yield* callAsUser(calls.deleteKeyloom, token);
      yield* cleanUpKeyloomData(parts);
    },
    toAuthFailure,
  );

  yield* serveRequests(requests.generateKeyloomCAKey, generateCAKey, failure("Unable to generate CA key"));
  yield* serveRequests(
    requests.encryptKeyloomCAKey,
    (key) => callAsUser(calls.encryptKeyloomCAKey, key),
    failure("Unable to encrypt CA key"),
  );
  yield* serveRequests(
    requests.updateKeyloomCAKey,
    function* ({ ca_key, wizard_id }) {
      // Another device, or a try whose answer was lost, may have renewed it: the service would refuse for ever.
      const identity = yield* refreshKeyloom(parts);
      return yield* identity?.ca_private_key ? publishKeyloom(parts) : update({ ...ca_key, wizard_id });
    },
    failure("Unable to update Keyloom CA key"),
  );
}

export function* makeEncryptedCAKey() {
  const key = yield* callRequest(requests.generateKeyloomCAKey, undefined);
  return yield* callRequest(requests.encryptKeyloomCAKey, key);
}
