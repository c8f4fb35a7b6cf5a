import { failureOf } from "#shared/failure.ts";
import type { SecretService, StoredPassword } from "./secret-service.ts";

/** There is no key store in this session; one that is merely locked fails otherwise. */
export class NoKeyStoreError extends Error {
  override name = "NoKeyStoreError";
}

/** Passwords in the system's key store. Every method fails if no key store is reachable. */
export interface Keytar {
  getPassword(service: string, account: string): Promise<string | null>;
  setPassword(service: string, account: string, password: string): Promise<void>;
  /** False when there was nothing to delete. */
  deletePassword(service: string, account: string): Promise<boolean>;
  findCredentials(service: string): Promise<StoredPassword[]>;
}

export type { StoredPassword };

let opened: Promise<SecretService> | undefined;

/** Opened at the first use: on most systems the library behind it is missing. */
function keyStore(): Promise<SecretService> {
  opened ??= open().catch((cause) => {
    throw new NoKeyStoreError(failureOf(cause).message, { cause });
  });
  return opened;
}

async function open(): Promise<SecretService> {
  if (process.platform !== "linux") throw new Error("There is no access to the key store of this system.");
  const { SecretService } = await import("./secret-service.ts");
  return new SecretService();
}

export const keytar: Keytar = {
  async getPassword(service, account) {
    const [entry] = await (await keyStore()).search(service, account);
    return entry?.password ?? null;
  },

  async setPassword(service, account, password) {
    await (await keyStore()).store(service, account, password);
  },

  async deletePassword(service, account) {
    return (await keyStore()).remove(service, account);
  },

  async findCredentials(service) {
    return (await keyStore()).search(service);
  },
};
