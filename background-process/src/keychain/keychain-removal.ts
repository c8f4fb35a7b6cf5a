import { call, put } from "typed-redux-saga";
import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { deleteSshKeysAndIdentities, entitiesRemoved } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { WindowsHelloUnavailable } from "#shared/fido/errors.ts";
import type { HardwareKey } from "#shared/records/hardware-key.ts";
import type { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Removes keys and identities. What used them stays, without them. */
export function* serveKeychainRemoval(store: Store, enclave: SepKeyService): Workflow {
  yield* serveRecordRequests(store, deleteSshKeysAndIdentities, function* (chosen): Workflow {
    const sshKeys = chosen.sshKeys.flatMap((key) => store.getSshKey(key) ?? []);
    const identities = chosen.identities.flatMap((identity) => store.getIdentity(identity) ?? []);
    const hardwareKeys = chosen.hardwareKeys.flatMap(
      (key) => store.hardwareKeyRepository.getHardwareKey(key) ?? [],
    );
    // The platform goes first: a key that it keeps would come back at the next start.
    for (const key of hardwareKeys) yield* call(removeFromPlatform, key, enclave);
    yield* call(() =>
      store.changeRecords((writer) => {
        writer.delete("ssh_keys", sshKeys);
        writer.delete("identities", identities);
        writer.delete("hardware_keys", hardwareKeys);
      }),
    );
    const events = [
      ...sshKeys.map(() => ({ type: "SSH Key" })),
      ...identities.map(() => ({ type: "Identity" })),
      ...hardwareKeys.map((key) => ({ type: "Biometric Key", location: key.nameInAnalytic })),
    ];
    for (const properties of events) yield* put(analytics("keychainItemDeleted", properties));
    const entitiesLocalPath = [...sshKeys, ...identities, ...hardwareKeys].map(
      (each) => each.entityLocalPath,
    );
    yield* put(entitiesRemoved({ entitiesLocalPath }));
  });
}

async function removeFromPlatform(key: HardwareKey, enclave: SepKeyService): Promise<void> {
  if (key.isWindowsHello()) {
    await windowsHello.removeKey(key.credentialId ?? "").catch(WindowsHelloUnavailable.swallow);
  } else if (await enclave.checkKeyExists(key.public_key)) {
    await enclave.removeKey(key.public_key);
  }
}
