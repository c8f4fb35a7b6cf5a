import { useEffect, useState } from "react";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { KEYS_MODULE, SECURE_ENCLAVE_MODULE } from "#shared/channels.ts";
import { SECURE_ENCLAVE_STORAGE_NAME, WINDOWS_HELLO_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { useWindowEventListener } from "../../kit/index.ts";

/** By the `storage` of its keys, what the screen says of a platform's key store. */
export const biometricBackends = {
  [SECURE_ENCLAVE_STORAGE_NAME]: {
    name: "Touch ID",
    defaultLabel: "Touch ID Key",
    description:
      "Biometric Key based on Secure Enclave Process built-in into your mac. This key is not possible to copy or steal.",
  },
  [WINDOWS_HELLO_STORAGE_NAME]: {
    name: "Windows Hello",
    defaultLabel: "Windows Hello Key",
    description:
      "Biometric key based on Windows Hello API built into your system. This key is not possible to copy or steal.",
  },
};

export type BiometricStorage = keyof typeof biometricBackends;

async function availableBiometricKeyBackend(): Promise<BiometricStorage | "no"> {
  if (await loadFromBridge(KEYS_MODULE).isWindowsHelloAvailable()) return WINDOWS_HELLO_STORAGE_NAME;
  const enclave = new SepKeyService(loadFromBridge(SECURE_ENCLAVE_MODULE));
  return (await enclave.isAvailable()) ? SECURE_ENCLAVE_STORAGE_NAME : "no";
}

/** Undefined until it is known. The user may set it up in the system meanwhile, so every focus looks again. */
export function useBiometricKeyBackend(): BiometricStorage | "no" | undefined {
  const [backend, setBackend] = useState<BiometricStorage | "no">();
  const detect = () => void availableBiometricKeyBackend().then(setBackend, () => setBackend("no"));
  useEffect(detect, []);
  useWindowEventListener(detect, [], "focus");
  return backend;
}
