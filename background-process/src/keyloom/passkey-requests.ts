/*
 * Makes, certifies, uploads, stores and removes passkeys in answer to requests. For the device
 * itself, a regeneration chains three requests that can also be made singly: generate, upload and
 * store. A security key brings its own public key, so it needs just a certificate, and its
 * addition and removal both end in the general update request. Signing starts from a refreshed
 * identity, whose CA key and user name go into the certificates.
 */
import { call, delay, put, takeLatest } from "typed-redux-saga";
import { isCertifiedBy, signCertificate } from "#native/libvellmar/certificate.ts";
import * as requests from "#shared/actions/keyloom.ts";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { isSameKey, type LocalPasskey } from "#shared/records/keyloom-data.ts";
import { keyloomGenerationShown } from "#shared/state/keyloom.ts";
import { certifyAnew, generateDevicePasskeys } from "./generate-keys.ts";
import { releaseHardwareKeys } from "./hardware-passkeys.ts";
import { makeEncryptedCAKey } from "./identity-requests.ts";
import { failure, passOn } from "./keyloom-failures.ts";
import { callAsUser, type KeyloomParts, publishKeyloom, refreshKeyloom } from "./keyloom-state.ts";

/** Keeps "Generating passkeys" on the screen for long enough to be read. */
const GENERATION_PAUSE_MS = 1000;
const GENERATED_SHOWN_MS = 2000;

/** Serves the requests that give this device its passkeys. */
export function* serveDevicePasskeyRequests(parts: KeyloomParts): Workflow {
  const { calls, enclave } = parts;
  const ownPasskeys = () => calls.repository.getCombinedData().localDeviceBoundPasskeys;

  yield* serveRequests(
    requests.regenerateKeyloomPasskeys,
    ({ wizard_id }) => regenerate(parts, wizard_id),
    passOn,
  );
  // A further success within the two seconds starts them again, so the newer result is not taken
  // off the screen early.
  yield* takeLatest(requests.regenerateKeyloomPasskeys.success, function* (): Workflow {
    yield* delay(GENERATED_SHOWN_MS);
    yield* put(keyloomGenerationShown());
  });
  // A background process that died meanwhile has left this undone.
  yield* put(keyloomGenerationShown());

  yield* serveRequests(
    requests.generateKeyloomPasskeys,
    function* ({ wizard_id }) {
      const { ca_public_key, ca_private_key, username } = yield* requireIdentity(parts);
      // A passkey whose certificate the present CA has not signed is left from an earlier CA key.
      // If there are such passkeys, they alone are certified anew and keep their key pairs;
      // otherwise a new set is made. Three passkeys from before a reset thus come back as the same
      // three keys, and the next run finds none to take over and generates.
      const former = ownPasskeys().filter(
        ({ certificate, public_key }) => !isCertifiedBy(certificate, public_key, ca_public_key),
      );
      const data = yield* former.length > 0
        ? call(certifyAnew, former, ca_private_key, username)
        : call(generateDevicePasskeys, enclave, ca_private_key, username);
      yield* delay(GENERATION_PAUSE_MS);
      return { data, wizard_id };
    },
    failure("Unable to generate Keyloom passkeys", "Unable to fetch Keyloom data"),
  );
  yield* serveRequests(
    requests.uploadKeyloomPasskeys,
    function* ({ data: { deviceBoundPasskeys }, wizard_id }) {
      const device_bound_keys = deviceBoundPasskeys.map(publicHalfOf);
      const identity = yield* callAsUser(calls.uploadKeyloomPasskeys, { device_bound_keys, wizard_id });
      // Pairs by key and not by position, so the order of the answer does not matter. A passkey
      // that the answer lacks gets an undefined `remote_id`.
      const paired = deviceBoundPasskeys.map((passkey) => ({
        ...passkey,
        remote_id: identity.device_bound_keys.find((remote) => isSameKey(remote, passkey))?.id,
      }));
      // The new passkeys are only handed back here. Until the caller asks for them to be stored,
      // the repository keeps the former private keys.
      return { data: calls.repository.getCombinedData(), generatedPasskeys: { deviceBoundPasskeys: paired } };
    },
    failure("Unable to upload generated passkeys"),
  );
  yield* serveRequests(
    requests.storeKeyloomPasskeysLocally,
    function* ({ generatedPasskeys }) {
      // A log-out or a deletion since the upload must leave no private key behind.
      if (!calls.repository.getData()) throw new SafeToLogError("Unable to find Keyloom data");
      yield* call(() => calls.repository.setDeviceBoundPasskeys(generatedPasskeys.deviceBoundPasskeys));
      return yield* publishKeyloom(parts);
    },
    failure("Unable to store passkeys locally"),
  );
  yield* serveRequests(
    requests.removeKeyloomLocalGeneratedPasskeys,
    function* () {
      yield* call(() => calls.repository.cleanUpLocalPasskeys());
      return yield* publishKeyloom(parts);
    },
    failure("Unable to remove local passkeys"),
  );
}

/** Serves the requests that add and remove the passkeys of security keys. */
export function* serveSecurityKeyRequests(parts: KeyloomParts): Workflow {
  yield* serveRequests(
    requests.generateKeyloomPasskeyCertificate,
    function* ({ publicKey }) {
      let identity = yield* requireIdentity(parts);
      // After a recovery, devices that have kept their passkeys are never asked to make a new CA key.
      if (!identity.ca_private_key)
        identity = yield* callAsUser(parts.calls.updateKeyloom, yield* makeEncryptedCAKey());
      // The private key is there in either case now: the answer to the update has taken the place
      // of the identity that lacked it.
      return {
        certificate: yield* call(signCertificate, publicKey, identity.ca_private_key, identity.username),
      };
    },
    failure("Unable to generate certificate", "Unable to fetch Keyloom data"),
  );
  yield* serveRequests(
    requests.updateKeyloomPasskeys,
    function* ({ data }) {
      // With nothing to add or remove the service is not called, and the current state is
      // published all the same.
      if (data.add || data.remove) yield* callAsUser(parts.calls.updateKeyloomPasskeys, data);
      return yield* publishKeyloom(parts);
    },
    failure("Unable to update passkeys"),
  );
  yield* serveRequests(
    requests.uploadKeyloomFIDO2Passkey,
    function* ({ data: { securityToken, label, publicKey, privateKey, certificate } }): Workflow {
      const passkey = { label, public_key: publicKey, encrypted_metadata: privateKey, certificate };
      const data = { security_token: securityToken, add: { security_key_bound_keys: [passkey] } };
      // Goes by way of the update request and not straight to the service, so that the new state
      // is published too.
      yield* callRequest(requests.updateKeyloomPasskeys, { data });
    },
    passOn,
  );
  yield* serveRequests(
    requests.removeKeyloomSecurityKeyBoundPasskey,
    ({ id, wizard_id }) => callRequest(requests.updateKeyloomPasskeys, { data: { remove: [id], wizard_id } }),
    passOn,
  );
}

/** The old passkeys stay until the service has taken the new ones, so that a failure locks nobody out. */
function* regenerate({ calls, enclave }: KeyloomParts, wizard_id: string): Workflow {
  // Stands outside the `try`, because there is no list of new passkeys to release if the
  // generation itself fails.
  const { data: deviceBoundPasskeys } = yield* callRequest(requests.generateKeyloomPasskeys, { wizard_id });
  try {
    const uploaded = yield* callRequest(requests.uploadKeyloomPasskeys, {
      data: { deviceBoundPasskeys },
      wizard_id,
    });
    yield* callRequest(requests.storeKeyloomPasskeysLocally, uploaded);
  } catch (error) {
    // What the repository holds now decides which keys are released. If the upload failed, it
    // still has the old passkeys, and newly made ones are unused. If the failure came after the
    // storing, the new ones are in it and are spared. Passkeys that were merely certified anew
    // have the same keys as the stored ones, so they are spared as well.
    const kept = calls.repository.getCombinedData().localDeviceBoundPasskeys;
    const unused = deviceBoundPasskeys.filter((made) => !kept.some((key) => isSameKey(key, made)));
    yield* call(releaseHardwareKeys, unused, enclave);
    throw error;
  }
}

/**
 * Turns a missing identity into an error, so that the callers can use its fields without a check
 * of their own.
 */
function* requireIdentity(parts: KeyloomParts) {
  const identity = yield* refreshKeyloom(parts);
  if (!identity) throw new SafeToLogError("Unable to find Keyloom data");
  return identity;
}

/**
 * Lists what may go to the service instead of taking the secrets out, so a field added to
 * `LocalPasskey` later stays on the device until it is named here.
 */
function publicHalfOf({ public_key, certificate, created_at, biometric_type }: LocalPasskey) {
  return { public_key, certificate, created_at, biometric_type };
}
