import { call, put, takeLeading } from "typed-redux-saga";
import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import { cleanupSepKeys, generateSepKey, setHardwareKeys } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { WindowsHelloUnavailable } from "#shared/fido/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  HardwareKey,
  type HardwareKeyFields,
  SECURE_ENCLAVE_STORAGE_NAME,
} from "#shared/records/hardware-key.ts";
import type { SepKeyInfo } from "#shared/secure-enclave/secure-enclave-operations.ts";
import type { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import {
  addLocalInAppMessage,
  LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS,
} from "#shared/state/in-app-messages.ts";
import { addSnackNotification } from "#shared/state/snacks.ts";
import { publishRecords, serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

const MISSING_KEYS_MESSAGE_ID = "missing-biometric-keys";
const NOTICE_MS = 10_000;

/** Stores the records of keys that the platform holds, and keeps them in step with the platform. */
export function* serveBiometricKeys(store: Store, enclave: SepKeyService): Workflow {
  yield* serveRecordRequests(store, setHardwareKeys, (keys) => saveKeys(store, keys));
  yield* serveRecordRequests(store, generateSepKey, async ({ label }) => {
    const publicKey = await enclave.generateNewKey(label);
    return (await saveKeys(store, [recordOf({ label, publicKey })]))[0]!;
  });
  yield* takeLeading(cleanupSepKeys, function* (): Workflow {
    try {
      yield* reconcileSepKeys(store, enclave);
    } catch {
      // The enclave may be locked; the next start looks again.
    }
  });
  try {
    yield* cleanUpWindowsHelloKeys(store);
  } catch (error) {
    if (!(error instanceof WindowsHelloUnavailable))
      logger.exception("Failed to cleanup Windows Hello keys", error);
  }
}

const recordOf = ({ label, publicKey }: SepKeyInfo) =>
  new HardwareKey({ label, public_key: publicKey, storage: SECURE_ENCLAVE_STORAGE_NAME });

function saveKeys(store: Store, keys: readonly HardwareKeyFields[]): Promise<HardwareKey[]> {
  return store.changeRecords(() =>
    keys.map((fields) => {
      const key = new HardwareKey(fields);
      store.hardwareKeyRepository.save(key);
      return key;
    }),
  );
}

function* reconcileSepKeys(store: Store, enclave: SepKeyService): Workflow {
  // Only keys that were stored before the listing can be missing from it.
  const storedBefore = store.getAllSepKeys();
  const held = yield* call(() => enclave.getAllKeys());
  const known = new Set([
    ...store.getAllSepKeys().map(({ public_key }) => public_key),
    ...(store.keyloomRepository?.getDeviceBoundPublicKeys() ?? []),
  ]);
  const found = held.filter(({ publicKey }) => !known.has(publicKey));
  if (found.length > 0) {
    yield* call(saveKeys, store, found.map(recordOf));
    yield* publishRecords(store);
    const notice = { variant: "message", type: "info", message: describeFound(found.length) } as const;
    yield* put(
      addSnackNotification({ ...notice, id: crypto.randomUUID(), createdAt: new Date(), timer: NOTICE_MS }),
    );
  }
  yield* dropLostKeys(
    store,
    storedBefore.filter(({ public_key }) => !held.some(({ publicKey }) => publicKey === public_key)),
  );
}

function* cleanUpWindowsHelloKeys(store: Store): Workflow {
  const stored = store.hardwareKeyRepository.getAllHardwareKeys().filter((key) => key.isWindowsHello());
  const held = yield* call(() => windowsHello.listCredentialIds());
  yield* dropLostKeys(
    store,
    stored.filter(({ credentialId }) => !held.includes(credentialId ?? "")),
  );
}

function* dropLostKeys(store: Store, lost: readonly HardwareKey[]): Workflow {
  if (lost.length === 0) return;
  yield* call(() => store.deleteHardwareKeys(...lost));
  yield* publishRecords(store);
  yield* put(
    addLocalInAppMessage.request({
      id: MISSING_KEYS_MESSAGE_ID,
      force_to_do_action: false,
      is_dismissible: true,
      is_seen: false,
      created_at: new Date(),
      type: "medium",
      title: "Missing biometric keys",
      body: describeLost(lost.length),
      button_name: "Dismiss",
      action: LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS,
      source: "local",
    }),
  );
}

const describeFound = (count: number) =>
  count === 1
    ? "1 key was found in the system which is associated with Vellmar. This key was added and can be found in the Keychain."
    : `${count} keys were found in the system which are associated with Vellmar. These keys were added and can be found in the Keychain.`;

const describeLost = (count: number) =>
  count === 1
    ? "We detected that a key is missing from the system. This means that Vellmar can no longer use this key."
    : `We detected that ${count} keys are missing from the system. This means that Vellmar can no longer use these keys.`;
