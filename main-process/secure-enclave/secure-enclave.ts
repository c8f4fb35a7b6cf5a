/*
 * Carries out enclave operations that other processes request by name. Keys are looked up by their
 * public key, and signing goes through one shared queue. Most failures travel back as data in the
 * reply; an unknown operation rejects instead.
 */
import { type SepKey, sep } from "#native/libvellmar/sep.ts";
import { failureOf } from "#shared/failure.ts";
import type {
  SecureEnclaveModule,
  SepOperations,
  SepReply,
} from "#shared/secure-enclave/secure-enclave-operations.ts";
import { SepSignatureQueue } from "./sep-signature-queue.ts";

type Handlers = {
  [Name in keyof SepOperations]: (
    ...args: Parameters<SepOperations[Name]>
  ) => Promise<ReturnType<SepOperations[Name]>>;
};

async function findKey(publicKey: string): Promise<SepKey> {
  const key = (await sep.fetchAllKeys()).find((candidate) => candidate.publicKey === publicKey);
  if (!key) throw new Error("There is no such key in the Secure Enclave.");
  return key;
}

/**
 * The key is looked up only when its request's turn comes, so a key removed in the meantime makes
 * that request fail.
 */
const signatureRequests = new SepSignatureQueue(async ({ publicKey, data }) =>
  (await findKey(publicKey)).sign(data),
);

const handlers: Handlers = {
  CHECK_SUPPORTED: () => sep.isSupported(),
  GENERATE: (label) => reply(async () => (await sep.generateNewKey({ label })).publicKey),
  REMOVE: (publicKey) => reply(async () => (await findKey(publicKey)).remove()),
  SIGN: (request) => reply(() => signatureRequests.add(request)),
  SIGN_CANCEL: async (requestId) => signatureRequests.cancel(requestId),
  // Any failure of the lookup counts as a missing key.
  CHECK_KEY_EXISTS: (publicKey) =>
    findKey(publicKey).then(
      (key) => key.publicKey !== "",
      () => false,
    ),
  // Copies the two plain fields, since a key also carries functions, which cannot be sent to
  // another process.
  GET_ALL_KEYS: () =>
    reply(async () => (await sep.fetchAllKeys()).map(({ label, publicKey }) => ({ label, publicKey }))),
};

/** Serves the other processes' Secure Enclave requests. */
export const secureEnclave: SecureEnclaveModule = {
  async handle(operation, payload) {
    // Checks own properties only, so an inherited name such as "toString" is refused too.
    if (!Object.hasOwn(handlers, operation)) throw new Error("API Misuse");
    return handlers[operation as keyof Handlers](payload as never);
  },
};

async function reply<Value>(work: () => Promise<Value>): Promise<SepReply<Value>> {
  try {
    return { isSuccess: true, result: await work() };
  } catch (error) {
    return { isSuccess: false, error: { message: failureOf(error).message } };
  }
}
