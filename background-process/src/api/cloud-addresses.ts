import { Agent as HttpAgent } from "node:http";
import type { Agent } from "node:https";
import { type OwnCloudServiceAccess, PROGRAM_KEY_HEADER } from "#shared/cloud/service-process.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { endpoints } from "#shared/endpoints.ts";
import { ServiceContact } from "./service-contact.ts";

interface CloudAddressSources {
  /** Gives access to the program's own service, which starts when it is first needed. */
  startOwnService(): Promise<OwnCloudServiceAccess>;
  /** Creates the agent for TLS addresses, which checks the pinned certificates. */
  makeSecureAgent(host: string): Agent;
}

/** The address of a service that runs alone; empty for the program's own. */
export const findNamedService = (): string =>
  endpoints.namedCloudService || LocalStorage.getDeprecatedCustomBackendApiUrl() || "";

/** Finds the cloud service's address: the configured one, or else that of the program's own service. */
export class CloudAddresses {
  readonly contact = new ServiceContact();
  readonly #sources: CloudAddressSources;
  readonly #agents = new Map<string, HttpAgent>();
  #address: Promise<string> | undefined;
  #ownService: OwnCloudServiceAccess | undefined;

  constructor(sources: CloudAddressSources) {
    this.#sources = sources;
  }

  /** Has no trailing slash. */
  getService(): Promise<string> {
    this.#address ??= this.#find();
    return this.#address;
  }

  async getGateway(): Promise<string> {
    return endpoints.signInGateway || (await this.getService());
  }

  async getRealtime(): Promise<string> {
    return endpoints.realtime || (await this.getService());
  }

  async getSignalling(): Promise<string> {
    return endpoints.signalling || (await this.getService());
  }

  /** After a lost connection: the others may have gone with it, or another service may have been named since. */
  forget(): void {
    this.#address = undefined;
    // The agents themselves stay: the one for TLS remembers what it has found out about the certificate.
    for (const { freeSockets } of this.#agents.values())
      for (const socket of Object.values(freeSockets).flat()) socket?.destroy();
  }

  /** What proves to the program's own service that a request is this user's. No other service gets it. */
  headersFor(address: string): Record<string, string> {
    const { address: own, key = "" } = this.#ownService ?? {};
    return address === own ? { [PROGRAM_KEY_HEADER]: key } : {};
  }

  agentFor(address: string): HttpAgent {
    const { protocol, hostname } = new URL(address);
    const key = `${protocol}${hostname}`;
    const isSecure = protocol === "https:" || protocol === "wss:";
    const agent =
      this.#agents.get(key) ??
      (isSecure ? this.#sources.makeSecureAgent(hostname) : new HttpAgent({ keepAlive: true }));
    this.#agents.set(key, agent);
    return agent;
  }

  async #find(): Promise<string> {
    try {
      const named = findNamedService();
      if (!named) this.#ownService = await this.#sources.startOwnService();
      const address = (named || this.#ownService!.address).replace(/\/+$/, "");
      endpoints.cloudService = address;
      return address;
    } catch (error) {
      this.forget();
      throw error;
    }
  }
}
