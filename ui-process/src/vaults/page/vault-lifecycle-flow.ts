/*
 * Defines the state machine for creating, updating and deleting a vault: from idle it enters
 * `saving` or `deleting`, runs one promise actor there, and returns by a timer, a dismissal or
 * RESET. The actors report failures as a `Result`, so these arrive in `onDone` and are sorted by
 * guards, while a thrown error goes to `onError`. The tags "pending" and "errorNotification" let
 * the interface ask about a state without knowing its branch. The default actors fail and the
 * default guard refuses deletion, so working ones have to be provided.
 */
import { assign, fromPromise, setup } from "xstate";
import { type Failure, refusalOf } from "#shared/failure.ts";
import { err, type Result } from "#shared/result.ts";

/** Without a vault, the user no longer has a part in what they saved. */
export type SavedVault = { id: number | null } | undefined;
export type VaultOutcome = Result<{ vault?: SavedVault }, Failure>;

/**
 * A state ignores the events it doesn't list, so CLOSE does nothing during a request. RESET is
 * handled at the root and works in any state; it also stops a running actor, whose result is then
 * dropped.
 */
type FlowEvent = {
  type: "CREATE" | "UPDATE" | "DELETE" | "CONFIRM_DELETE" | "CANCEL_DELETE" | "RETRY" | "RESET" | "CLOSE";
};

const notProvided = fromPromise(async (): Promise<VaultOutcome> => err(new Error("Vault not found")));

type Done = { event: { output: VaultOutcome } };
/**
 * Recognised by the start of the message. A network failure passes `isError` as well, so this
 * guard has to come first in the `onDone` lists.
 */
const isNetworkError = ({ event: { output } }: Done) =>
  !output.ok && output.error.message.startsWith("Network error");
const isError = ({ event }: Done) => !event.output.ok;
/** A member can't see that a name is taken by a vault of others. */
const nameRefusal = ({ event: { output } }: Done) =>
  output.ok ? undefined : refusalOf(output.error, "name");
const savedVault = ({ event: { output } }: Done) => (output.ok ? output.value.vault : undefined);

/**
 * Reports the dismissal through `onDismiss`. A cancelled deletion and the end of a successful save
 * go to idle without it.
 */
const dismiss = { target: "#vault.idle", actions: "onDismiss" } as const;
/**
 * Waits 200 ms before idle, while the panel draws nothing. Going straight to idle would bring back
 * the form of the vault just deleted.
 */
const dismissAndWait = { target: "#vault.closeTransition", actions: "onDismiss" } as const;
/**
 * `retried` names the sibling state that makes the request, "persisting" or "requesting".
 * `SAVE_MODE` stays in the context, so a retried creation is still a creation.
 */
const errorState = (retried: string) =>
  ({ tags: "errorNotification", on: { CLOSE: dismiss, RETRY: retried } }) as const;

/** Creates, saves and deletes the vault of the edit panel, and decides which screen the panel shows meanwhile. */
export const vaultLifecycleFlow = setup({
  types: { context: {} as { SAVE_MODE: "create" | "update"; refusal?: string }, events: {} as FlowEvent },
  actors: { saveVault: notProvided, deleteVault: notProvided },
  actions: {
    onSaveSuccess: (_, _vault: SavedVault) => {},
    onDismiss: () => {},
  },
  guards: { isDeleteAvailable: () => false },
}).createMachine({
  id: "vault",
  context: { SAVE_MODE: "create" },
  initial: "idle",
  on: { RESET: ".idle" },
  states: {
    idle: {
      on: {
        CREATE: { target: "saving", actions: assign({ SAVE_MODE: "create" }) },
        UPDATE: { target: "saving", actions: assign({ SAVE_MODE: "update" }) },
        DELETE: { guard: "isDeleteAvailable", target: "deleting" },
        CLOSE: { actions: "onDismiss" },
      },
    },
    saving: {
      initial: "persisting",
      states: {
        persisting: {
          tags: "pending",
          invoke: {
            src: "saveVault",
            onDone: [
              { guard: isNetworkError, target: "networkError" },
              { guard: isError, target: "genericError", actions: assign({ refusal: nameRefusal }) },
              {
                // Reached only by a successful result, since the guards are tried in order. An
                // update falls through to the last entry, which has no guard.
                guard: ({ context }) => context.SAVE_MODE === "create",
                target: "createSuccess",
                actions: { type: "onSaveSuccess", params: savedVault },
              },
              { target: "updateSuccess", actions: { type: "onSaveSuccess", params: savedVault } },
            ],
            onError: "genericError",
          },
        },
        createSuccess: { after: { 2000: "#vault.idle" }, on: { CLOSE: "#vault.idle" } },
        updateSuccess: { after: { 1000: "#vault.idle" }, on: { CLOSE: "#vault.idle" } },
        genericError: errorState("persisting"),
        networkError: errorState("persisting"),
      },
    },
    deleting: {
      initial: "prompt",
      states: {
        prompt: { on: { CONFIRM_DELETE: "requesting", CANCEL_DELETE: "#vault.idle", CLOSE: dismiss } },
        requesting: {
          tags: "pending",
          invoke: {
            src: "deleteVault",
            onDone: [
              { guard: isNetworkError, target: "networkError" },
              { guard: isError, target: "genericError" },
              { target: "success" },
            ],
            onError: "genericError",
          },
        },
        success: { after: { 2000: dismissAndWait }, on: { CLOSE: dismissAndWait } },
        genericError: errorState("requesting"),
        networkError: errorState("requesting"),
      },
    },
    closeTransition: { after: { 200: "idle" } },
  },
});
