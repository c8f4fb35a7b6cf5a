import { FIDO2_MODULE } from "#shared/channels.ts";
import type { Fido2Module } from "#shared/fido/devices.ts";
import type { Link, Remote } from "#shared/link/link.ts";

/** Stays connected to the FIDO process between calls, and connects anew if that has ended. */
export class Fido2Connection {
  #connect: () => Promise<Link>;
  #link: Promise<Link> | undefined;

  constructor(connect: () => Promise<Link>) {
    this.#connect = connect;
  }

  async load(): Promise<Remote<Fido2Module>> {
    if (!this.#link) {
      const link = this.#connect();
      this.#link = link;
      const forget = () => {
        if (this.#link === link) this.#link = undefined;
      };
      link.then(({ closed }) => closed).then(forget, forget);
    }
    return (await this.#link).use<Fido2Module>(FIDO2_MODULE);
  }

  /** This also cancels a touch that a device is waiting for. */
  close(): void {
    this.#link?.then((link) => link.close()).catch(() => {});
    this.#link = undefined;
  }
}
