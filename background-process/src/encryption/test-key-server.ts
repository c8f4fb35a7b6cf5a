/*
 * Keeps a team's accounts in memory and answers key calls from them, so that several simulated
 * devices can share one server state. A test registers users with signUp, then takes one KeyServer
 * per user from connect; what one device uploads or grants shows up for the others because they
 * all read the same accounts map. Calls made through such a KeyServer pass #mayFail first, which
 * lets a test plan a single refusal.
 */
import { randomBytes } from "node:crypto";
import type { VaultKeyRecord } from "#shared/cloud/team.ts";
import { HttpError } from "#shared/errors.ts";
import type { KeyServer, Keyset } from "./key-server.ts";

const refuse = (status: number, statusText: string) => new HttpError({ status, statusText });
const makeSalt = () => randomBytes(8).toString("base64");

interface Account {
  password: string;
  salts: { encryptionSalt: string; hmacSalt: string };
  /**
   * Absent until a device uploads a key pair, and again after a password change that sends an
   * empty private key.
   */
  keyset?: Keyset;
  vaultKeys: VaultKeyRecord[];
}

/** A fake of the cloud service's key operations, for tests: one team whose accounts are identified by number. */
export class InMemoryKeyServer {
  readonly accounts = new Map<number, Account>();
  /** The next call of each listed operation fails with this status. */
  readonly failures = new Map<keyof KeyServer | "changePassword", number>();
  /**
   * One counter feeds key pair, original key and vault ids, so no two of them are equal. The first
   * id handed out is 101.
   */
  #lastId = 100;

  /**
   * Call this before connect, which holds on to the account object it finds. Signing up the same
   * number again puts a new object in the map.
   */
  signUp(userId: number, password: string): Account {
    const salts = { encryptionSalt: makeSalt(), hmacSalt: makeSalt() };
    const account = { password, salts, vaultKeys: [] };
    this.accounts.set(userId, account);
    return account;
  }

  /** Takes the salts and the private key that a device has made for its new password. */
  changePassword(
    userId: number,
    password: string,
    salts: Account["salts"],
    keyset: Pick<Keyset, "public_key" | "encrypted_private_key">,
  ): Partial<Keyset> {
    // Comes before any change, so a refused call leaves the old password, salts and keys in place.
    this.#mayFail("changePassword");
    const account = this.accounts.get(userId)!;
    Object.assign(account, { password, salts });
    // An empty private key puts the account back to having no keyset. Otherwise a keyset must
    // exist already, and fields that the device does not send, such as the id, keep their values.
    if (keyset.encrypted_private_key === "") delete account.keyset;
    else Object.assign(account.keyset!, keyset);
    return this.describeKeyset(userId);
  }

  /** The keyset as a sign-in or recovery receives it; its fields are empty strings while there is none. */
  describeKeyset(userId: number): Partial<Keyset> {
    const none = { public_key: "", encrypted_private_key: "", encrypted_personal_key: "" };
    return this.accounts.get(userId)?.keyset ?? none;
  }

  /** The calls of a device that is signed in to one account. */
  connect(userId: number): KeyServer {
    const account = this.accounts.get(userId)!;
    const publicKeyOf = (id: number) => this.accounts.get(id)?.keyset?.public_key;
    // The record carries the public key of the connected account, which did the encrypting, even
    // when it is stored for somebody else.
    const addKey = (id: number, key: Omit<VaultKeyRecord, "encrypted_with">) => {
      const record = { ...key, encrypted_with: { public_key: publicKeyOf(userId)! } };
      this.accounts.get(id)!.vaultKeys.push(record);
      return record;
    };
    const calls: KeyServer = {
      getKeyPair: async () => ({ ...account.keyset }),
      setKeyPair: async (keyset) => {
        if (account.keyset) throw refuse(400, "There is a key pair already.");
        account.keyset = { ...keyset, id: ++this.#lastId };
        return { ...account.keyset };
      },
      getMemberPublicKey: async (id) => {
        const public_key = publicKeyOf(id);
        const has_team_key = this.accounts.get(id)!.vaultKeys.some(({ is_default }) => is_default);
        // A member without a key pair gives an empty list, not an error.
        return { objects: public_key ? [{ public_key, has_team_key }] : [] };
      },
      getPublicTeamKeys: async () => ({
        objects: [...this.accounts].flatMap(([user_id, { keyset }]) =>
          keyset ? [{ user_id, public_key: keyset.public_key }] : [],
        ),
      }),
      // A deep copy, so that a caller who edits the answer does not change the server's records.
      getVaultKeys: async () => structuredClone(account.vaultKeys),
      uploadTeamEncryptionKey: async ({ encrypted_for, encrypted_key }) => {
        if (account.vaultKeys.some(({ is_default }) => is_default))
          throw refuse(400, "There is a key already.");
        const ids = { original_key: ++this.#lastId, vault: ++this.#lastId };
        return addKey(encrypted_for, { ...ids, role: "Owner", is_default: true, encrypted_key });
      },
      grantAccessToVaults: async ({ user_id, default_vault, vaults, new_vaults = [] }) => {
        // The granter's own record supplies the vault and original_key ids, so both accounts refer
        // to the same vault; only the role and the encrypted key are replaced.
        const own = account.vaultKeys.find(({ is_default }) => is_default)!;
        const { role = "Editor", encrypted_key } = default_vault;
        addKey(user_id, { ...own, role, encrypted_key });
        for (const { id, ...access } of vaults) {
          const existing = account.vaultKeys.find(({ vault }) => vault === id)!;
          addKey(user_id, { ...existing, ...access });
        }
        for (const { owner, member } of new_vaults) {
          // Both records of a new vault share these ids. The granter gets one in any case, the
          // other user only if a member part was sent.
          const ids = { original_key: ++this.#lastId, vault: ++this.#lastId, is_default: false };
          addKey(userId, { ...ids, role: "Editor", ...owner });
          if (member) addKey(user_id, { ...ids, ...member });
        }
        return {
          vaults: [],
          participants: [],
          session_logs_settings: [],
          members_with_pending_grant_access: [],
        };
      },
    };
    // Object.entries lists the calls before the loop replaces them, so each wrapper runs the
    // original function and not itself. The wrapper is async, which turns a planned failure into a
    // rejected promise.
    for (const [name, call] of Object.entries(calls) as [keyof KeyServer, never][]) {
      calls[name] = (async (...args: never[]) => {
        this.#mayFail(name);
        return (call as (...args: never[]) => unknown)(...args);
      }) as never;
    }
    return calls;
  }

  #mayFail(operation: keyof KeyServer | "changePassword"): void {
    const status = this.failures.get(operation);
    // Cleared before the throw, so a planned status hits one call: with 500 set for getVaultKeys,
    // the first call rejects and the second one answers.
    this.failures.delete(operation);
    if (status !== undefined) throw refuse(status, "Refused");
  }
}
