import { LocalStorage } from "../device-settings/local-storage.ts";
import { getEnvironment } from "../environment/environment.ts";
import type {
  SecureEnclaveModule,
  SepKeyInfo,
  SepOperation,
  SepOperations,
  SepReply,
  SignatureRequest,
} from "./secure-enclave-operations.ts";

interface PendingSignature {
  promise: Promise<Uint8Array>;
  /** True when the signature was still waiting for its turn: then it fails with "Cancelled". */
  cancel(): Promise<boolean>;
}

/**
 * SSH keys in the Mac's Secure Enclave, for any process. Calls go through the main process, which alone can reach
 * it.
 */
export class SepKeyService {
  #main: SecureEnclaveModule;

  constructor(main: SecureEnclaveModule) {
    this.#main = main;
  }

  /** A full check asks the main process at most once per device; a shallow one only reads the stored result. */
  async isAvailable(mode: "FULL_CHECK" | "SHALLOW_CHECK" = "FULL_CHECK"): Promise<boolean> {
    if (getEnvironment().platform !== "mac") return false;
    const known = LocalStorage.getDeprecatedDeviceHasSepSupport();
    if (mode === "SHALLOW_CHECK" || known !== null) return Boolean(known);
    const isSupported = await this.invoke("CHECK_SUPPORTED", undefined);
    LocalStorage.setDeprecatedDeviceHasSepSupport(isSupported);
    return isSupported;
  }

  async generateNewKey(label: string): Promise<string> {
    return resultOf(await this.invoke("GENERATE", label));
  }

  async removeKey(publicKey: string): Promise<unknown> {
    return resultOf(await this.invoke("REMOVE", publicKey));
  }

  signData(data: Uint8Array, publicKey: string): PendingSignature {
    const request = { request_id: crypto.randomUUID(), data, publicKey };
    return {
      promise: this.invokeSignatureRequest(request),
      cancel: () => this.invoke("SIGN_CANCEL", request.request_id),
    };
  }

  async invokeSignatureRequest(request: SignatureRequest): Promise<Uint8Array> {
    return resultOf(await this.invoke("SIGN", request));
  }

  checkKeyExists(publicKey: string): Promise<boolean> {
    return this.invoke("CHECK_KEY_EXISTS", publicKey);
  }

  async getAllKeys(): Promise<SepKeyInfo[]> {
    return resultOf(await this.invoke("GET_ALL_KEYS", undefined));
  }

  invoke<Operation extends SepOperation>(
    operation: Operation,
    payload: Parameters<SepOperations[Operation]>[0],
  ): Promise<ReturnType<SepOperations[Operation]>> {
    return this.#main.handle(operation, payload) as Promise<ReturnType<SepOperations[Operation]>>;
  }
}

function resultOf<Value>(reply: SepReply<Value>): Value {
  if (!reply.isSuccess) throw new Error(reply.error.message);
  return reply.result;
}
