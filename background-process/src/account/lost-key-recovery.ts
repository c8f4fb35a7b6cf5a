import { readdirSync } from "node:fs";
import { join } from "node:path";
import { call, cancel, fork, put, race, take } from "typed-redux-saga";
import { logout, removeLocalData, resetPassword } from "#shared/actions/account.ts";
import { closeAllDialogsByName, type DialogRequest, showDialogImpl } from "#shared/actions/dialogs.ts";
import { attemptRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import type { SignInAnswer } from "#shared/cloud/records.ts";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { type LostKeyProblem, TRY_AGAIN } from "#shared/device-settings/lost-key.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { failureOf, RequestError } from "#shared/failure.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import { DAMAGED_SETTINGS_PREFIX } from "#shared/node/settings-file.ts";
import { initDataBase } from "#shared/state/lifecycle.ts";
import { recoverFromDecryptionError } from "#shared/state/navigation.ts";
import { setDecryptionErrorResolutionInProgress } from "#shared/state/sync.ts";
import { toAuthFailure } from "../api/account-failure.ts";
import { createLocalKey, readLocalKey } from "../encryption/local-key.ts";
import type { ApiFacade } from "./api-facade.ts";

const DIALOG = "DecryptionKeyNotFoundDialog";

interface Proof {
  password: string;
  authyToken?: string;
}

/**
 * Starts over after this device's key is lost. The new key is made last: until then a kill leads to the same dialog,
 * and afterwards to the sign-in screen.
 */
class Recovery {
  /** The empty database works, and a user with an account is logged in. */
  isComplete = false;
  readonly #facade: ApiFacade;
  #isBusy = false;
  #isRemoved = false;
  #login: { username: string; password: string; response: SignInAnswer } | undefined;

  constructor(facade: ApiFacade) {
    this.#facade = facade;
  }

  /** Whether the records are as they were, so that the key may still come back. */
  get isUntouched(): boolean {
    return !this.#isBusy && !this.#isRemoved;
  }

  /**
   * With a password, nothing is removed before the service has accepted it and the code. Without, the user starts over:
   * the account may be gone, or its password forgotten.
   */
  removeLocalData(proof: Proof | undefined): Promise<void> {
    return this.#step(async () => {
      // Under the former token, the service would take new records for ones that it already has.
      const deviceToken = crypto.randomUUID();
      this.#login = proof && (await this.#logIn(proof, deviceToken));
      await explained("The local data could not be removed", async () => {
        await this.#facade.removeUnreadableData(deviceToken);
        if (!proof) await this.#forgetUser();
        await deviceSettings.saved();
      });
      this.#isRemoved = true;
    });
  }

  initDataBase(): Promise<void> {
    return this.#step(async () => {
      invariant(this.#isRemoved);
      await explained("The new database could not be created", async () => {
        const { status } = await readLocalKey();
        if (status === "missing" || status === "storeless") await createLocalKey();
        await this.#facade.init({ isProgramStart: true });
      });
      if (this.#login) {
        // The start-up goes on as for a remembered user, and syncs then.
        const options = { rememberPassword: true, isReLogin: true, shouldSkipSyncAfterSignIn: true };
        await this.#facade.afterLogin({ ...this.#login, ...options, authMethod: "Email" });
      }
      this.isComplete = true;
    });
  }

  async #logIn(proof: Proof, deviceToken: string) {
    const { auth, settings } = this.#facade;
    const username = settings.getDeprecatedUserStr() ?? "";
    const response = await auth.login({ username, ...proof }, deviceToken);
    return { username, password: proof.password, response };
  }

  /** Windows and settings drop what they know of the account as after a log-out. */
  async #forgetUser(): Promise<void> {
    await this.#facade.auth.logout();
    LocalStorage.clearKnownHosts();
    this.#facade.dispatch(logout.success(undefined, crypto.randomUUID()));
  }

  /** The busy flag is set here, so that it falls even if the window that asked is closed meanwhile. */
  async #step(work: () => Promise<void>): Promise<void> {
    if (this.isComplete) return;
    if (this.#isBusy) throw new RequestError({ status: 0, message: "Another window is already doing this." });
    this.#setBusy(true);
    await work().finally(() => this.#setBusy(false));
  }

  #setBusy(isBusy: boolean): void {
    this.#isBusy = isBusy;
    this.#facade.dispatch(setDecryptionErrorResolutionInProgress(isBusy));
  }
}

async function explained(problem: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.exception(problem, error);
    throw new RequestError({ status: 0, message: `${problem}: ${failureOf(error).message}` });
  }
}

/**
 * Shows the dialog in all windows and serves its requests. Resolves to true once the records are open, and to false when
 * the user wants the key to be looked for again.
 */
export function* recoverFromLostKey(facade: ApiFacade, problem: LostKeyProblem): Workflow<boolean> {
  logger.exception("Decryption key not found, open error dialog");
  const recovery = new Recovery(facade);
  // A background process that died in the middle of a step has left the flag set.
  yield* put(setDecryptionErrorResolutionInProgress(false));
  const props = { problem, damagedSettings: findDamagedSettings() };
  const serving = yield* fork(function* (): Workflow {
    yield* serveRequests(removeLocalData, (proof) => recovery.removeLocalData(proof), toAuthFailure);
    yield* serveRequests(initDataBase, () => recovery.initDataBase(), toAuthFailure);
    yield* serveRequests(resetPassword, (email) => facade.api.resetPassword(email), toAuthFailure);
  });
  const { isRecovered } = yield* race({
    isRecovered: call(function* (): Workflow<boolean> {
      while (!recovery.isComplete) yield* take(recoverFromDecryptionError);
      return true;
    }),
    isTriedAgain: call(function* (): Workflow {
      const request = {
        dialog: DIALOG,
        target: "all-windows",
        props,
        options: { closeOnBackdropClick: false },
      };
      for (;;) {
        const answer = yield* attemptRequest(showDialogImpl, request as DialogRequest);
        if (answer.ok && answer.value === TRY_AGAIN && recovery.isUntouched) return;
      }
    }),
  });
  yield* cancel(serving);
  yield* put(closeAllDialogsByName(DIALOG));
  return isRecovered === true;
}

/** A damaged settings file, which is put aside at the start, may be where the key was. */
function findDamagedSettings(): string | undefined {
  const { userDataPath } = getEnvironment();
  const names = readdirSync(userDataPath).filter((name) => name.startsWith(DAMAGED_SETTINGS_PREFIX));
  const latest = names.sort().at(-1);
  return latest && join(userDataPath, latest);
}
