/*
 * Takes a user from plugging in a security key to a finished SSH key, as a state machine whose
 * steps are promises. Control runs from listing and choosing a device, through the options and a
 * PIN if the device has one, to the touch that makes the credential, then to writing the key text
 * and handing it to the host. The context is the shared memory: a step reads it as its input, and
 * `assign` stores the result before the next state begins. Failures lead back to polling, to the
 * PIN entry or to `failure`, where the results gained so far decide where "RETRY" resumes.
 */
import { assign, fromCallback, fromPromise, setup } from "xstate";
import { failureOf } from "#shared/failure.ts";
import {
  type CredentialOptions,
  FIDO2_LIBRARY_MISSING,
  type Fido2Device,
  type SkKeyInfo,
} from "#shared/fido/devices.ts";
import { WRONG_PIN } from "#shared/fido/explain-failure.ts";
import type { KeyPairTexts } from "#shared/records/key-types.ts";
import { PERSONAL_VAULT_TARGET_STATE, type VaultConfig } from "#shared/records/vault.ts";
import {
  checkRounds,
  defaultEncryptionOptions,
  type EncryptionOptions,
  passphraseToStore,
  toKeyProtection,
} from "../generation/generation-options.ts";
import { supportsPin } from "./device-presenter.ts";
import { sanitizeAndLogFidoError } from "./fido-errors.ts";
import type { Fido2Connection } from "./fido2-connection.ts";

/**
 * Counted from the end of one listing to the start of the next, so a slow listing is not overtaken
 * by another: one that takes 1 second is repeated about every 4 seconds.
 */
const POLLING_INTERVAL_MS = 3000;
/**
 * A rejected `onKeygenResult` gets this fixed text and does not pass through `explain`, which is
 * for errors of the device steps.
 */
const SAVE_FAILED = "The key was generated, but could not be saved.";

export interface Fido2KeygenContext {
  /**
   * Holds the last successful listing, sorted by path so that rows keep their order between polls.
   * A failed listing leaves it as it was, but "RETRY" without a credential empties it.
   */
  u2fDevices: Fido2Device[];
  /**
   * At first the plain entry from the list; once `readDetails` succeeds, the same entry with the
   * details merged over it. The PIN checks rely on those details.
   */
  u2fDevice?: Fido2Device;
  /** The user has chosen the device; the wizard goes on as soon as its details can be read. */
  isChoiceConfirmed: boolean;
  autoSelectSingleDevice: boolean;
  label: string;
  vault: VaultConfig;
  /**
   * Also carries the typed PIN, which `forgetPin` blanks on entering device selection or the
   * options and on leaving the touch step.
   */
  keygenOptions: CredentialOptions & { type: "sk-ec" };
  encryptionOptions: EncryptionOptions;
  /** What the user is told of the last failure. */
  error: string;
  /**
   * Once this is set, the device has done its part, and "RETRY" resumes at `generateKey` without
   * asking for another touch. "RESET" clears it.
   */
  skInfo?: SkKeyInfo;
  /**
   * Kept when saving fails: `writeKey` then returns it unchanged, and a retry saves the same key
   * text again.
   */
  sshKey?: KeyPairTexts;
}

export interface Fido2KeygenResult {
  sshKey: KeyPairTexts;
  label: string;
  type: "sk-ec";
  vault: VaultConfig;
  /** Only if it is to be stored with the key. */
  passphrase?: string;
}

/**
 * An event that the current state does not handle, or whose guards all fail, changes nothing. The
 * setters, "CANCEL" and "RESET" are handled at the root and so work in each state.
 */
type Fido2KeygenEvent =
  | { type: "SELECT_FIDO2_DEVICE"; data: { u2fDevice?: Fido2Device } }
  | { type: "SAVE_PIN"; data: { pin: string } }
  | { type: "SET_LABEL"; data: string }
  | { type: "SET_OPTIONS"; data: Partial<CredentialOptions> }
  | { type: "SET_ENCODING_OPTIONS"; data: EncryptionOptions }
  | { type: "CHANGE_VAULT"; data: VaultConfig }
  | { type: "RESET"; data?: Partial<Fido2KeygenContext> }
  | { type: "ADVANCE" | "BACK" | "CANCEL" | "RETRY" };

interface Fido2KeygenHost {
  /** The machine closes it when it stops. */
  fido2: Pick<Fido2Connection, "load" | "close">;
  /** If this rejects, the machine keeps the key and offers it again on "RETRY". */
  onKeygenResult(result: Fido2KeygenResult): unknown;
  /**
   * Called on "CANCEL". The machine itself stays in its state, so the host has to stop it.
   */
  onCancel(): void;
}

/**
 * The fields without a value are listed on purpose: "RESET" merges this object into the context,
 * and a field left out here would keep its old value, such as the `skInfo` of the previous key.
 */
const fido2KeygenInitialContext: Fido2KeygenContext = {
  u2fDevices: [],
  u2fDevice: undefined,
  isChoiceConfirmed: false,
  autoSelectSingleDevice: false,
  label: "",
  vault: PERSONAL_VAULT_TARGET_STATE,
  keygenOptions: { type: "sk-ec", user: "vellmar-user", isUserPresence: true, isPIN: false, pin: "" },
  encryptionOptions: defaultEncryptionOptions,
  error: "",
  skInfo: undefined,
  sshKey: undefined,
};

/** A step that works on the context as it was when the step began. */
const step = <Result>(work: (context: Fido2KeygenContext, signal: AbortSignal) => Promise<Result>) =>
  fromPromise<Result, Fido2KeygenContext>(({ input, signal }) => work(input, signal));

/**
 * Evaluated when a step is entered, so later events do not alter what the running step sees.
 * `makeCredential` therefore keeps its PIN even though the exit action blanks the one in the
 * context.
 */
const input = ({ context }: { context: Fido2KeygenContext }) => context;
const errorOf = ({ event }: { event: { error: unknown } }) => event.error;

/** The steps from finding a security key to a finished key on it. Its input replaces fields of the initial context. */
export function createFIDO2KeygenStateMachine({ fido2, onKeygenResult, onCancel }: Fido2KeygenHost) {
  // The target is absolute, so nested states can use it too. Spreading it into another transition
  // keeps the `explain` action while a guard is added or the target replaced.
  const fail = { target: "#fido2Keygen.failure", actions: { type: "explain", params: errorOf } } as const;
  return setup({
    types: {
      context: {} as Fido2KeygenContext,
      events: {} as Fido2KeygenEvent,
      input: {} as Partial<Fido2KeygenContext>,
      meta: {} as { backIsPossible?: boolean; continueIsNotPossible?: boolean },
    },
    actors: {
      holdConnection: fromCallback(() => () => fido2.close()),
      listDevices: fromPromise(async () =>
        (await (await fido2.load()).getDevicesInfo()).toSorted((a, b) => a.path.localeCompare(b.path)),
      ),
      readDetails: step(async ({ u2fDevice }) => ({
        ...u2fDevice!,
        ...(await (await fido2.load()).getDetailedDeviceInfo(u2fDevice!.path)),
      })),
      makeCredential: step(async ({ u2fDevice, keygenOptions }, signal) => {
        // `generate` is not given the signal, so closing the connection is how an abandoned step
        // reaches it, for instance when "RESET" arrives during the wait for a touch.
        signal.addEventListener("abort", () => fido2.close());
        // The device is present here because the paths to this step lead through `readingDetails`,
        // which is entered only with a device set.
        return (await fido2.load()).generate(u2fDevice!.path, keygenOptions);
      }),
      writeKey: step(
        async ({ sshKey, skInfo, encryptionOptions }) =>
          sshKey ??
          (await fido2.load()).convertSkKeyInfoToSshKey(skInfo!, toKeyProtection(encryptionOptions)),
      ),
      handOver: step(async ({ sshKey, label, vault, keygenOptions: { type }, encryptionOptions }) =>
        onKeygenResult({
          sshKey: sshKey!,
          label,
          type,
          vault,
          passphrase: passphraseToStore(encryptionOptions) || undefined,
        }),
      ),
    },
    actions: {
      explain: assign({ error: (_, error: unknown) => sanitizeAndLogFidoError(error) }),
      forgetPin: assign({ keygenOptions: ({ context }) => ({ ...context.keygenOptions, pin: "" }) }),
    },
  }).createMachine({
    id: "fido2Keygen",
    // The entry actions of `selectFido2Device` run after this and clear the device, its
    // confirmation, the error and the PIN. Values for these in the input, or in the data of
    // "RESET", are lost, while a label is kept.
    context: ({ input }) => ({ ...fido2KeygenInitialContext, ...input }),
    invoke: { src: "holdConnection" },
    initial: "selectFido2Device",
    on: {
      SET_LABEL: { actions: assign({ label: ({ event }) => event.data }) },
      CHANGE_VAULT: { actions: assign({ vault: ({ event }) => event.data }) },
      SET_OPTIONS: {
        actions: assign({
          // Merges, so `{ isPIN: true }` leaves the user presence setting and the PIN alone.
          keygenOptions: ({ context, event }) => ({ ...context.keygenOptions, ...event.data }),
        }),
      },
      SAVE_PIN: {
        actions: assign({
          keygenOptions: ({ context, event }) => ({ ...context.keygenOptions, pin: event.data.pin }),
        }),
      },
      SET_ENCODING_OPTIONS: { actions: assign({ encryptionOptions: ({ event }) => event.data }) },
      CANCEL: { actions: () => onCancel() },
      RESET: {
        target: ".selectFido2Device",
        actions: assign(({ event }) => ({ ...fido2KeygenInitialContext, ...event.data })),
      },
    },
    states: {
      selectFido2Device: {
        entry: [assign({ u2fDevice: undefined, isChoiceConfirmed: false, error: "" }), "forgetPin"],
        initial: "listing",
        on: {
          SELECT_FIDO2_DEVICE: {
            target: ".listing",
            actions: assign({ u2fDevice: ({ event }) => event.data.u2fDevice, isChoiceConfirmed: false }),
          },
          ADVANCE: {
            // Focusing a row is enough to satisfy this. The target is a child state, so the
            // parent's entry actions do not run again and the chosen device is not cleared.
            guard: ({ context }) => context.u2fDevice !== undefined,
            target: ".readingDetails",
            actions: assign({ isChoiceConfirmed: true }),
          },
        },
        states: {
          listing: {
            invoke: {
              src: "listDevices",
              onDone: { target: "listed", actions: assign({ u2fDevices: ({ event }) => event.output }) },
              onError: [
                { ...fail, guard: ({ event }) => failureOf(event.error).message === FIDO2_LIBRARY_MISSING },
                { target: "waiting" },
              ],
            },
          },
          listed: {
            always: [
              {
                // Serves a confirmed device whose details could not be read. That failure goes to
                // `waiting`, and each later listing that contains the same path tries again; while
                // the device is unplugged, polling simply goes on.
                guard: ({ context: { isChoiceConfirmed, u2fDevice, u2fDevices } }) =>
                  isChoiceConfirmed && u2fDevices.some(({ path }) => path === u2fDevice?.path),
                target: "readingDetails",
              },
              {
                // With two devices listed this does not apply and the user has to choose. If
                // reading the details fails, the next listing selects the single device again.
                guard: ({ context }) => context.autoSelectSingleDevice && context.u2fDevices.length === 1,
                target: "readingDetails",
                actions: assign({ u2fDevice: ({ context }) => context.u2fDevices[0] }),
              },
              { target: "waiting" },
            ],
          },
          waiting: { after: { [POLLING_INTERVAL_MS]: "listing" } },
          readingDetails: {
            invoke: {
              src: "readDetails",
              input,
              onDone: {
                target: "#fido2Keygen.keygenOptions",
                actions: assign(({ context: { keygenOptions }, event: { output: u2fDevice } }) => ({
                  u2fDevice,
                  // The switch may have been set for another device.
                  keygenOptions: { ...keygenOptions, isPIN: keygenOptions.isPIN && supportsPin(u2fDevice) },
                })),
              },
              onError: "waiting",
            },
          },
        },
      },
      keygenOptions: {
        meta: { backIsPossible: true },
        entry: [assign({ error: "" }), "forgetPin"],
        on: {
          BACK: "selectFido2Device",
          ADVANCE: [
            { guard: ({ context }) => hasUsableRounds(context) && hasPin(context), target: "enterPin" },
            { guard: ({ context }) => hasUsableRounds(context), target: "confirmUserPresence" },
          ],
        },
      },
      enterPin: {
        meta: { backIsPossible: true },
        on: {
          BACK: "keygenOptions",
          ADVANCE: {
            // Both an unknown count and 0 attempts block this step, so a device that is out of
            // tries is not asked again. "BACK" still works.
            guard: ({ context }) =>
              context.keygenOptions.pin !== "" && Boolean(context.u2fDevice?.pinAttempts),
            target: "confirmUserPresence",
          },
        },
      },
      confirmUserPresence: {
        meta: { continueIsNotPossible: true },
        exit: "forgetPin",
        initial: "asking",
        states: {
          asking: {
            invoke: {
              src: "makeCredential",
              input,
              onDone: {
                target: "#fido2Keygen.generateKey",
                actions: assign({ skInfo: ({ event }) => event.output, error: "" }),
              },
              onError: [
                {
                  ...fail,
                  // The error is explained as usual, but the device is read again instead of
                  // giving up, because the stored count dates from before this attempt. If it was
                  // 8 and the device now reports 7, the PIN entry shows the error with 7. The PIN
                  // has been blanked by then and must be typed anew.
                  guard: ({ event }) => failureOf(event.error).message === WRONG_PIN,
                  target: "countingTries",
                },
                fail,
              ],
            },
          },
          countingTries: {
            invoke: {
              src: "readDetails",
              input,
              onDone: {
                target: "#fido2Keygen.enterPin",
                actions: assign({ u2fDevice: ({ event }) => event.output }),
              },
              onError: fail,
            },
          },
        },
      },
      generateKey: {
        meta: { continueIsNotPossible: true },
        initial: "writing",
        states: {
          writing: {
            invoke: {
              src: "writeKey",
              input,
              onDone: { target: "saving", actions: assign({ sshKey: ({ event }) => event.output }) },
              onError: fail,
            },
          },
          saving: {
            invoke: {
              src: "handOver",
              input,
              onDone: "done",
              onError: { target: "#fido2Keygen.failure", actions: assign({ error: SAVE_FAILED }) },
            },
          },
          done: {},
        },
      },
      failure: {
        on: {
          RETRY: [
            { guard: ({ context }) => context.skInfo !== undefined, target: "generateKey" },
            { target: "selectFido2Device", actions: assign({ u2fDevices: [] }) },
          ],
        },
      },
    },
  });
}

/**
 * Asks whether the device has a PIN, not whether the new key requires one. A device with a PIN set
 * leads to the PIN entry even when `isPIN` is off.
 */
const hasPin = ({ u2fDevice }: Fido2KeygenContext) => u2fDevice?.pinProtection === "set";
/**
 * Both ways out of the options towards the device depend on this. A mere warning about slow rounds
 * does not block them.
 */
const hasUsableRounds = ({ encryptionOptions }: Fido2KeygenContext) => !checkRounds(encryptionOptions).error;
