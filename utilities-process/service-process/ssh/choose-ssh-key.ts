import { checkPrivateKeyEncrypted } from "#native/libvellmar/key-reader.ts";
import { checkPrivateKeyEncryptedWithPassword } from "#native/libvellmar/private-key.ts";
import type { ConnectionDelegate, KeyChoice } from "#shared/connecting/connection-delegate.ts";
import type { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { hardwareKeyEntry, type KeyEntry, sshKeyEntry } from "#shared/connecting/key-selection.ts";
import { HardwareKey } from "#shared/records/hardware-key.ts";
import { SshKey } from "#shared/records/ssh-key.ts";

/** Lets the user pick a key, unless they already have, and unlocks it. Without a choice `sshKey` is kept. */
export async function chooseSshKey({
  sshKey,
  callbacks,
  logger,
  preselectedKey,
  refusal,
}: {
  sshKey: KeyEntry | undefined;
  callbacks: ConnectionDelegate;
  logger: ConnectionLogger;
  preselectedKey?: KeyChoice | null;
  /** Why the user has to choose. */
  refusal?: string;
}): Promise<KeyEntry | undefined> {
  logger.debug("Starting SSH key selection");
  const choice =
    preselectedKey ??
    (await new Promise<KeyChoice | null | undefined>((resolve) =>
      callbacks.requestChooseKey(resolve, refusal),
    ));
  if (!choice) {
    logger.debug("No SSH key to select");
    return sshKey;
  }
  if (choice.type === "SEP") {
    logger.user("A biometric key is selected");
    return hardwareKeyEntry(new HardwareKey(choice.item));
  }
  logger.user("An SSH key is selected");
  return prepareSshKey(sshKeyEntry(new SshKey(choice.item)), callbacks);
}

/** Asks for the passphrase of an encrypted key until one opens it. */
export async function prepareSshKey(key: KeyEntry, callbacks: ConnectionDelegate): Promise<KeyEntry> {
  const { privateKey } = key;
  let { passphrase } = key;
  if (checkPrivateKeyEncrypted(privateKey)) {
    while (!passphrase || !(await checkPrivateKeyEncryptedWithPassword(privateKey, passphrase))) {
      const refusal = passphrase === "" ? undefined : "The passphrase hasn't opened the key.";
      passphrase = await new Promise<string>((resolve) =>
        callbacks.requestPassphrase(resolve, undefined, refusal),
      );
    }
  }
  return { ...key, passphrase, state: "to-use" };
}
