import type { UserProfile } from "#shared/actions/account.ts";
import type { SyncOptions } from "./sync-options.ts";

interface CertificateAuthority {
  ca_public_key: string;
  ca_private_key: string;
}

/** The identity service's own calls, each with the keys of the user. */
export interface KeyloomClient {
  encryptKeyloomCAKey(
    options: SyncOptions,
    keys: CertificateAuthority,
  ): Promise<{ ca_public_key: string; ca_encrypted_private_key: string }>;
  fetchKeyloom(options: SyncOptions): Promise<CertificateAuthority>;
  createKeyloom(options: SyncOptions, data: unknown): Promise<CertificateAuthority>;
  updateKeyloomProperties(options: SyncOptions, data: unknown): Promise<CertificateAuthority>;
  uploadKeyloomPasskeys(options: SyncOptions, data: unknown): Promise<CertificateAuthority>;
  updateKeyloomPasskeys(options: SyncOptions, data: unknown): Promise<CertificateAuthority>;
}

/** Where this device stores the identity service's responses. */
export interface KeyloomData {
  syncDataFromRemote(answer: CertificateAuthority): Promise<void>;
  getCombinedData(): Promise<unknown>;
}

type MakeOptions = (profile: UserProfile) => Promise<SyncOptions>;

/** Calls the identity service for a user and stores its responses. */
export class KeyloomSync {
  readonly #client: KeyloomClient;
  readonly #data: KeyloomData;
  readonly #makeOptions: MakeOptions;

  constructor(client: KeyloomClient, data: KeyloomData, makeOptions: MakeOptions) {
    this.#client = client;
    this.#data = data;
    this.#makeOptions = makeOptions;
  }

  async encryptKeyloomCAKey(profile: UserProfile, keys: CertificateAuthority) {
    return this.#client.encryptKeyloomCAKey(await this.#makeOptions(profile), keys);
  }

  fetchKeyloom = (profile: UserProfile) =>
    this.#keep(profile, (options) => this.#client.fetchKeyloom(options));
  createKeyloom = (profile: UserProfile, data: unknown) =>
    this.#keep(profile, (options) => this.#client.createKeyloom(options, data));
  updateKeyloom = (profile: UserProfile, data: unknown) =>
    this.#keep(profile, (options) => this.#client.updateKeyloomProperties(options, data));
  uploadKeyloomPasskeys = (profile: UserProfile, data: unknown) =>
    this.#keep(profile, (options) => this.#client.uploadKeyloomPasskeys(options, data));
  updateKeyloomPasskeys = (profile: UserProfile, data: unknown) =>
    this.#keep(profile, (options) => this.#client.updateKeyloomPasskeys(options, data));

  async #keep(profile: UserProfile, call: (options: SyncOptions) => Promise<CertificateAuthority>) {
    const answer = await call(await this.#makeOptions(profile));
    await this.#data.syncDataFromRemote(answer);
    const { ca_public_key, ca_private_key } = answer;
    return { localData: await this.#data.getCombinedData(), decryptedCA: { ca_public_key, ca_private_key } };
  }
}
