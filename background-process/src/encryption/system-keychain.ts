import type { Keytar, StoredPassword } from "#native/keytar/keytar.ts";

/** One service's entries in the system's key store. Every method fails while the key store is unreachable. */
export class SystemKeychain {
  #service: string;
  #keytar: Keytar;

  constructor(service: string, keytar: Keytar) {
    this.#service = service;
    this.#keytar = keytar;
  }

  getPassword(account: string): Promise<string | null> {
    return this.#keytar.getPassword(this.#service, account);
  }

  setPassword(account: string, password: string): Promise<void> {
    return this.#keytar.setPassword(this.#service, account, password);
  }

  deletePassword(account: string): Promise<boolean> {
    return this.#keytar.deletePassword(this.#service, account);
  }

  findCredentials(): Promise<StoredPassword[]> {
    return this.#keytar.findCredentials(this.#service);
  }
}
