export interface SepKeyInfo {
  label: string;
  publicKey: string;
}

export interface SignatureRequest {
  request_id: string;
  data: Uint8Array;
  /** Identifies the key to sign with. */
  publicKey: string;
}

export type SepReply<Value> =
  { isSuccess: true; result: Value } | { isSuccess: false; error: { message: string } };

/** The operations of the Secure Enclave, with their results. */
export interface SepOperations {
  CHECK_SUPPORTED: (payload?: undefined) => boolean;
  GENERATE: (label: string) => SepReply<string>;
  REMOVE: (publicKey: string) => SepReply<unknown>;
  SIGN: (request: SignatureRequest) => SepReply<Uint8Array>;
  /** True when the request was still waiting. */
  SIGN_CANCEL: (requestId: string) => boolean;
  CHECK_KEY_EXISTS: (publicKey: string) => boolean;
  GET_ALL_KEYS: (payload?: undefined) => SepReply<SepKeyInfo[]>;
}

export type SepOperation = keyof SepOperations;

export interface SecureEnclaveModule {
  handle(operation: string, payload?: unknown): Promise<unknown>;
}
