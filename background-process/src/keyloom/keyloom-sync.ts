/*
 * Queues the Keyloom calls one behind the other, and passes what the service answers to the local
 * repository before the caller gets it. The public methods that talk to the service about the
 * identity differ only in the call they hand to `#keep`, which holds the queue, the checks for a
 * log-out and the storing. Encrypting a CA key stores nothing, so it goes straight to the service
 * object and waits for no turn.
 */
import type { UserProfile } from "#shared/actions/account.ts";
import type { CAKey } from "#shared/actions/keyloom.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import { logger } from "#shared/logger/logger.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { LoggedOutError } from "../api/logged-out-error.ts";

import type { KeyloomRepository } from "./keyloom-repository.ts";
import { KeyloomService, type OpenedIdentity } from "./keyloom-service.ts";

/** Makes the Keyloom calls one at a time and stores each answer, so that a late answer never undoes a newer one. */
export class KeyloomSync {
  readonly repository: KeyloomRepository;
  readonly #facade: ApiFacade;
  #lastCall: Promise<unknown> = Promise.resolve();

  constructor(facade: ApiFacade) {
    this.#facade = facade;
    this.repository = facade.store.keyloomRepository!;
  }

  encryptKeyloomCAKey = (user: UserProfile, key: CAKey) => this.#serviceOf(user).encryptKeyloomCAKey(key);

  /** `isGone`: this device knew an identity, and the service has none any more. */
  fetchKeyloom = async (user: UserProfile) => {
    // Set inside the callback, when the turn of this fetch has come. Read any earlier, it could
    // report an identity as gone that a deletion queued ahead had just removed.
    let wasKnown = false;
    const identity = await this.#keep(user, (service) => {
      wasKnown = this.repository.getData() !== undefined;
      return service.fetchKeyloom();
    });
    return { identity, isGone: wasKnown && !identity };
  };
  createKeyloom = (user: UserProfile, fields: BodyOf<"createKeyloom">) =>
    this.#keep(user, (service) => service.createKeyloom(fields));
  updateKeyloom = (user: UserProfile, changes: BodyOf<"updateKeyloom">) =>
    this.#keep(user, (service) => service.updateKeyloomProperties(changes));
  uploadKeyloomPasskeys = (user: UserProfile, passkeys: BodyOf<"uploadKeyloomPasskeys">) =>
    this.#keep(user, (service) => service.uploadKeyloomPasskeys(passkeys));
  updateKeyloomPasskeys = (user: UserProfile, change: BodyOf<"updateKeyloomPasskeys">) =>
    this.#keep(user, (service) => service.updateKeyloomPasskeys(change));
  deleteKeyloom = (user: UserProfile, securityToken: string) =>
    this.#keep(user, (service) => service.deleteKeyloom(securityToken));

  #serviceOf(user: UserProfile): KeyloomService {
    const { api, synchronization } = this.#facade;
    return new KeyloomService(api, () => synchronization.buildPersonalSyncOptions(user));
  }

  #keep<Answer extends OpenedIdentity | undefined>(
    user: UserProfile,
    call: (service: KeyloomService) => Promise<Answer>,
  ): Promise<Answer> {
    // Taken when the call is made, so that a call which waits in the queue is judged by the
    // session it came from.
    const session = this.#facade.api.sessionSignal;
    const requireSession = () => {
      if (session.aborted || this.#facade.isLoggedOut()) throw new LoggedOutError();
    };
    const result = this.#lastCall.then(async () => {
      requireSession();
      const answer = await call(this.#serviceOf(user));
      // The session can end while the service is answering, and storing the answer then would
      // bring data back after a log-out.
      requireSession();
      await this.repository.syncDataFromRemote(answer).catch((error) => {
        if (answer) throw error;
        // The identity is gone all the same, and the next fetch tries again.
        logger.exception("Failed to clean up all Keyloom data", error);
      });
      return answer;
    });
    // The caller sees a failure through `result`, while the queue goes on from a promise that
    // always fulfils. Without the catch, one failed call would reject those after it before they
    // ran.
    this.#lastCall = result.catch(() => {});
    return result;
  }
}
