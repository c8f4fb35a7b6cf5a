/*
 * Builds the state machine that leads an import from the choice of a source through reading, an
 * optional passphrase and the ticking of entities to the save. Screen events and the results of
 * invoked services move it between states, and what has been gathered so far lies in one context
 * that each service gets whole. SET_IMPORT_DATA belongs before START_IMPORT_FLOW, because reading
 * starts at once with the source and file it finds there. The owner hears about the save through
 * callbacks.
 */
import { assign, setup } from "xstate";
import { failureOf } from "#shared/failure.ts";
import { InvalidPassphrase } from "#shared/import/import-errors.ts";
import type { ImportFile } from "#shared/import/import-input.ts";
import { isEmptyTree, type RawKeyFile } from "#shared/import/raw-entities.ts";
import {
  countClosedPasswords,
  type ImportContext,
  nothingRead,
  type Selection,
  withAllSelected,
} from "./import-context.ts";
import { type ImportSurroundings, importServices } from "./import-services.ts";
import { type ImportSource, importSources } from "./import-sources.ts";

/**
 * RESET and SET_IMPORT_DATA are handled at the root, so they work in every state until the machine
 * is done. The others count only in states that list them and are dropped elsewhere: a second
 * CONFIRM_SELECTION during the save starts nothing.
 */
export type ImportEvent =
  | { type: "SET_IMPORT_DATA"; importSource: ImportSource; file?: ImportFile }
  | { type: "CHANGE_PASSPHRASE"; passphrase: string }
  | { type: "CHANGE_SELECTION"; selection: Partial<Selection> }
  /** The list of keys shows the hosts' key files and the folder's together. */
  | { type: "CHANGE_KEYS"; keys: ReadonlySet<RawKeyFile> }
  | {
      /**
       * These carry no data. CONFIRM_PASSPHRASE, for example, relies on the passphrase that
       * earlier CHANGE_PASSPHRASE events have put into the context.
       */
      type:
        | "START_IMPORT_FLOW"
        | "GO_TO_DND_SCREEN"
        | "GO_TO_DOWNLOAD_CSV_TEMPLATE_SCREEN"
        | "BACK"
        | "RESET"
        | "CONFIRM_PASSPHRASE"
        | "SKIP"
        | "CONFIRM_SELECTION";
    };

/**
 * onStartImport comes first, then at most one of the other two. Neither follows if the machine is
 * reset or stopped during the save.
 */
export interface ImportOwner {
  /** The save has begun; it gets the source's name for reports. */
  onStartImport?(reportName: string): void;
  /** The save has failed. */
  onStopImport?(): void;
  onSuccessImport(): void;
}

/**
 * Must stand before the unguarded entry of an onError list, since the first match wins. In parsing
 * a match just opens the prompt; in decrypting it also sets passphraseError.
 */
const isPassphraseError = ({ event }: { event: { error: unknown } }) =>
  event.error instanceof InvalidPassphrase;

/** One run of the wizard: from the choice of a source to the save. */
export function createImportStateMachine(surroundings: ImportSurroundings, owner: () => ImportOwner) {
  const { createMachine, createStateConfig: state } = setup({
    types: { context: {} as ImportContext, events: {} as ImportEvent },
    actors: importServices(surroundings),
  });
  // Shared by two states that differ only in name, which is how the interface can tell a failed
  // file from a first one.
  const fileScreen = state({ on: { START_IMPORT_FLOW: "parsing", BACK: "startScreen" } });

  return createMachine({
    // A function, so that each started machine draws its own wizardID. RESET changes only the
    // state and leaves the context as it is.
    context: () => ({
      ...nothingRead,
      wizardID: crypto.randomUUID(),
      importSource: importSources.ssh,
      passphrase: "",
    }),
    initial: "startScreen",
    on: {
      RESET: ".startScreen",
      SET_IMPORT_DATA: {
        actions: assign(({ event: { importSource, file } }) => ({ importSource, file, passphrase: "" })),
      },
    },
    states: {
      startScreen: {
        on: {
          GO_TO_DOWNLOAD_CSV_TEMPLATE_SCREEN: "downloadCsvTemplate",
          GO_TO_DND_SCREEN: "dragAndDropScreen",
          START_IMPORT_FLOW: "parsing",
        },
      },
      downloadCsvTemplate: { on: { GO_TO_DND_SCREEN: "dragAndDropScreen", BACK: "startScreen" } },
      dragAndDropScreen: fileScreen,
      invalidImportFile: fileScreen,
      parsing: {
        entry: assign({ ...nothingRead, passphraseError: undefined }),
        invoke: {
          src: "read",
          // The service works on the context as it was on entry. If RESET leaves the state
          // meanwhile, XState stops the service and its late result changes nothing.
          input: ({ context }) => context,
          onDone: { target: "parsed", actions: assign(({ event }) => withAllSelected(event.output)) },
          onError: [
            { guard: isPassphraseError, target: "passphrasePrompt" },
            {
              target: "invalidImportFile",
              actions: assign({ importFileError: ({ event }) => failureOf(event.error) }),
            },
          ],
        },
      },
      parsed: {
        always: [
          {
            // This state is left at once: two closed passwords lead to the prompt, none to the
            // selection.
            guard: ({ context }) => countClosedPasswords(context.rawEntities) > 0,
            target: "passphrasePrompt",
          },
          { target: "selectingEntities" },
        ],
      },
      passphrasePrompt: {
        on: {
          CHANGE_PASSPHRASE: {
            actions: assign(({ event: { passphrase } }) => ({ passphrase, passphraseError: undefined })),
          },
          CONFIRM_PASSPHRASE: { guard: ({ context }) => context.passphrase !== "", target: "decrypting" },
          SKIP: [
            // Nothing has been read of a file that is encrypted as a whole.
            { guard: ({ context }) => isEmptyTree(context.rawEntities), target: "dragAndDropScreen" },
            { target: "selectingEntities" },
          ],
        },
      },
      decrypting: {
        invoke: {
          src: "decrypt",
          // Unlike parsing, this state doesn't clear the earlier tree: the service compares its
          // closed passwords with the new ones, and SKIP still needs it after a wrong passphrase.
          input: ({ context }) => context,
          onDone: {
            target: "selectingEntities",
            actions: assign(({ event }) => withAllSelected(event.output)),
          },
          onError: [
            {
              guard: isPassphraseError,
              target: "passphrasePrompt",
              actions: assign({ passphraseError: ({ event }) => failureOf(event.error) }),
            },
            {
              target: "invalidImportFile",
              actions: assign({ importFileError: ({ event }) => failureOf(event.error) }),
            },
          ],
        },
      },
      selectingEntities: {
        on: {
          CHANGE_SELECTION: { actions: assign(({ event }) => event.selection) },
          CHANGE_KEYS: {
            actions: assign(({ context, event: { keys } }) => ({
              selectedIdentityFiles: keys.intersection(new Set(context.identityFiles)),
              selectedKeyPaths: keys.intersection(new Set(context.keyPaths)),
            })),
          },
          CONFIRM_SELECTION: "saving",
        },
      },
      saving: {
        // The owner is asked for at this moment, not when the machine is built, so the callbacks
        // in force now are the ones called.
        entry: ({ context }) => owner().onStartImport?.(context.importSource.reportName),
        invoke: {
          src: "persistSelected",
          input: ({ context }) => context,
          onDone: "done",
          onError: {
            target: "saveFailed",
            actions: assign({ saveFailure: ({ event }) => failureOf(event.error) }),
          },
        },
      },
      // A part of the selection is stored, so a second try would double it.
      saveFailed: { entry: () => owner().onStopImport?.() },
      done: { type: "final", entry: () => owner().onSuccessImport() },
    },
  });
}
