import { signCertificate } from "#native/libvellmar/certificate.ts";
import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import { CancelledByUser, WindowsHelloUnavailable } from "#shared/fido/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { SECURE_ENCLAVE_STORAGE_NAME, WINDOWS_HELLO_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import type { LocalPasskey } from "#shared/records/keyloom-data.ts";
import { appendKeyloomPasskeyComment, removeKeyloomPasskeyComment } from "#shared/records/passkey-comment.ts";
import type { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { failWith } from "./keyloom-failures.ts";

export type Enclave = Pick<SepKeyService, "isAvailable" | "generateNewKey" | "removeKey">;
type HardwareBoundKey = Pick<LocalPasskey, "public_key" | "biometric_type" | "credential_id">;

/** Undefined on a machine without such hardware, and when the hardware fails: the other passkeys do without it. */
export async function createBiometricPasskey(
  enclave: Enclave,
  caPrivateKey: string,
  username: string,
): Promise<LocalPasskey | undefined> {
  const key = await generateHardwareBoundKey(enclave).catch((error) => {
    logger.exception("Keyloom biometric passkey generation failed", error);
  });
  if (!key) return undefined;
  const certificate = await signCertificate(key.public_key, caPrivateKey, username).catch(async (error) => {
    await releaseHardwareKeys([key], enclave);
    return failWith("Failed to generate certificate for biometric key")(error);
  });
  const public_key = appendKeyloomPasskeyComment(key.public_key.trim(), username);
  return { ...key, created_at: new Date().toISOString(), public_key, private_key: "", certificate };
}

async function findHardwareStorage(enclave: Enclave) {
  if (await enclave.isAvailable()) return SECURE_ENCLAVE_STORAGE_NAME;
  return (await windowsHello.isAvailable()) ? WINDOWS_HELLO_STORAGE_NAME : undefined;
}

async function generateHardwareBoundKey(enclave: Enclave): Promise<HardwareBoundKey | undefined> {
  const storage = await findHardwareStorage(enclave).catch(failWith("Unable to access hardware storage"));
  if (!storage) return undefined;
  const label = crypto.randomUUID();
  const fail = failWith(`Failed to generate key for ${storage}`);
  if (storage === SECURE_ENCLAVE_STORAGE_NAME) {
    return { public_key: await enclave.generateNewKey(label).catch(fail), biometric_type: "TOUCHID" };
  }
  const { publicKey, credentialId } = await windowsHello.createKey(label).catch((error) => {
    if (error instanceof WindowsHelloUnavailable || error instanceof CancelledByUser) throw error;
    return fail(error);
  });
  if (!credentialId.trim()) throw new Error(`${storage}: generated credential ID is empty`);
  return { public_key: publicKey, biometric_type: "WINHELLO", credential_id: credentialId };
}

/** A key left in the Secure Enclave would turn up in the Keychain at the next start. Failures are only logged. */
export async function releaseHardwareKeys(
  passkeys: HardwareBoundKey[],
  enclave: Pick<Enclave, "removeKey">,
): Promise<void> {
  for (const { biometric_type, public_key, credential_id } of passkeys) {
    try {
      if (credential_id) await windowsHello.removeKey(credential_id);
      else if (biometric_type === "TOUCHID" || biometric_type === "FACEID") {
        await enclave.removeKey(removeKeyloomPasskeyComment(public_key));
      }
    } catch (error) {
      logger.exception("The hardware has kept the key of a Keyloom passkey", error);
    }
  }
}
