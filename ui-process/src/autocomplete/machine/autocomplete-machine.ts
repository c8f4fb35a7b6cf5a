/*
 * Turns terminal events, keys and clicks into the rows of one popup, and a chosen row into text in
 * the terminal. Entering a state usually fills or clears `rows`; moving through them leads to
 * `navigating`, which runs the keyboard actor and ignores `input`, so the list holds still. Root
 * handlers apply in a state unless it handles the same event itself, and an empty handler such as
 * `close: {}` swallows the event. The `terminal` actor is invoked at the root, so it outlives
 * changes of state and can be sent `ACTIVATE`.
 */
import { assign, enqueueActions, fromPromise, sendTo, setup } from "xstate";
import type { GeneratedCommand } from "#shared/cloud/shell-assist.ts";
import { hasExecCrashRisk } from "#shared/connecting/exec-crash-risk.ts";
import { lateIntegrationScripts } from "#shared/connecting/late-integration-scripts.ts";
import { explainFailure } from "#shared/failure.ts";
import { getShellIntegrationActivatedConnectionsSelector } from "#shared/state/terminals-selectors.ts";
import { hasControlCharacter } from "#shared/terminal/control-characters.ts";
import { PopupKeyboardActor } from "../sources/popup-keys.ts";
import { TerminalEventsActor } from "../sources/terminal-events-actor.ts";
import { TypedLine } from "../sources/typed-line.ts";
import { activationOffer, generatedRows, generationFailureRows } from "../suggestions/fixed-rows.ts";
import { type ActionName, pathKinds } from "../suggestions/suggestion.ts";
import { SuggestionsDb } from "../suggestions/suggestions-db.ts";
import {
  type AutocompleteContext,
  type AutocompleteEvent,
  type AutocompleteInput,
  type DismissReason,
  memoryOf,
  type Selection,
} from "./autocomplete-context.ts";
import { insertSuggestion } from "./insert-suggestion.ts";
import { getLineRows, getPasswordRows } from "./rows.ts";

/** A step of setting up shell integration; `withUi` if the user has started it from the popup. */
interface IntegrationStep {
  /**
   * The provided action appends this word to its report name, so "Failed" is reported as
   * "boostShellPerformanceFailed". Renaming a step renames the report.
   */
  step: "Initiated" | "Succeeded" | "Failed";
  withUi: boolean;
  reason?: string;
}

/**
 * The part of XState's guard and action arguments that the helpers below read. `choose` builds one
 * by hand so that it finds the row exactly as the guards did.
 */
type Moment = { context: AutocompleteContext; event: AutocompleteEvent };

/**
 * A click names its row, a key takes the active one. `??` keeps a click on the first row: `at` 0
 * with `activeIndex` 2 gives 0, while no `at` gives 2.
 */
const chosenIndex = ({ context, event }: Moment) =>
  (event.type === "selectSuggestion" ? event.at : undefined) ?? context.activeIndex;

/**
 * Guards of `selectSuggestion` are tried in order and the first match wins. "error" matches
 * without a target or action, so choosing such a row leaves the popup as it is, and a row that
 * matches no guard is inserted and closes the popup. An index of -1 finds no row and matches
 * nothing.
 */
const choosesAction =
  (...names: ActionName[]) =>
  (moment: Moment) =>
    names.some((name) => name === moment.context.rows[chosenIndex(moment)]?.item.meta?.name);

/** Shell integration was never tried on this connection, and trying it is safe. */
function shouldOfferActivation({ context: { mediator, getState } }: Moment): boolean {
  const { currentConnection: connection, sessionInfo } = mediator;
  if (!connection || !mediator.isShellReady || mediator.terminalApi.bufferType !== "normal") return false;
  // The memory belongs to the mediator, so a popup that starts anew does not repeat the offer. A
  // new connection id makes it possible again.
  if (memoryOf(mediator).offeredConnectionId === connection.id) return false;
  if (getShellIntegrationActivatedConnectionsSelector(getState()).includes(connection.id)) return false;
  if (connection.protocol === "local") {
    // The greedy pattern drops everything up to the last slash: "/usr/bin/zsh" is looked up as
    // "zsh", and a bare "zsh" stays as it is.
    return lateIntegrationScripts.has(connection.shellPath.replace(/^.*\//, ""));
  }
  // Local shells have returned above, so the checks below concern SSH alone.
  if (connection.protocol !== "ssh") return false;
  // A login that was to get it and was skipped has no shell behind it.
  if (connection.featureSet.includes("ShellIntegration")) return false;
  // Only session info that has arrived can hold the offer back; until then the crash check is not
  // made.
  return !(sessionInfo?.status === "received" && hasExecCrashRisk(sessionInfo));
}

/** The popup provides these; they report, or reach beyond the terminal. */
const providedActions = {
  // The empty bodies fix the parameter types that `provide` must meet, and let the machine run
  // without a popup around it.
  onDismiss(_: unknown, _params: { reason: DismissReason }) {},
  onSelectSuggestion(_: unknown, _params: Selection) {},
  onShellIntegrationStep(_: unknown, _params: IntegrationStep) {},
  onAddNewPassword() {},
  onConvertTextToCommand() {},
  onFailedToActivate() {},
  onDismissActivation() {},
  onShellIntegrationActivated() {},
};

/**
 * Builds an action with its parameters filled in. `as const` keeps `type` a literal, which `setup`
 * needs to match it to a known action.
 */
const step = (step: IntegrationStep["step"], withUi: boolean) =>
  ({
    type: "onShellIntegrationStep",
    // Only the failure event brings a reason; for "Initiated" and "Succeeded" it is undefined.
    params: ({ event }: Moment) => ({ step, withUi, reason: "reason" in event ? event.reason : undefined }),
  }) as const;

/**
 * Must stand before the plain "idle" entry in a `dismiss` list. Escape passes the guard and counts
 * as a refusal; a scroll or a click outside fails it and falls to the next entry, which just
 * closes the popup. As these states handle `dismiss` themselves, the root's `onDismiss` report is
 * not made.
 */
const refuseActivation = {
  guard: ({ event }: Moment) => event.type === "dismiss" && event.reason === "userEscaped",
  target: "#idle",
  actions: "onDismissActivation",
} as const;

/** Decides what the popup of one terminal shows, and what the keys and clicks in it do. */
export const autocompleteMachine = setup({
  types: {} as { context: AutocompleteContext; events: AutocompleteEvent; input: AutocompleteInput },
  actors: {
    TerminalEventsActor,
    PopupKeyboardActor,
    /** The popup provides it. It gives nothing to a user who does not sign in. */
    generateCommand: fromPromise<GeneratedCommand | undefined, { prompt: string }>(async () => undefined),
  },
  actions: {
    ...providedActions,
    clearRows: assign({ rows: [], activeIndex: -1 }),
    listLine: assign({ rows: ({ context }) => getLineRows(context), activeIndex: -1 }),
    listPasswords: assign({ rows: ({ context }) => getPasswordRows(context), activeIndex: -1 }),
    storePaths: assign(({ context, event }) => {
      if (event.type !== "syncPaths") return {};
      // Changes the db in place, so the new items need no `assign`. In `autocomplete` this has to
      // run before `listLine`, which reads the same db; in states without their own handler the
      // paths are stored and the rows stay.
      context.db.sortIn(pathKinds, event.items);
      return { pathsFetchingStatus: event.status };
    }),
    move: assign(({ context: { activeIndex, rows }, event }) =>
      "diff" in event ? { activeIndex: (activeIndex + event.diff + rows.length) % rows.length } : {},
    ),
    choose: enqueueActions(({ context, event, enqueue }) => {
      // The row is taken while the old list is still in the context. The target state's entry
      // action comes later and replaces the list, for instance with `clearRows` in `idle`.
      const index = chosenIndex({ context, event });
      const row = context.rows[index];
      if (!row) return;
      const currentInput = row.item.type === "password" ? "" : (context.lastStrategy?.sentence ?? "");
      enqueue(() => {
        context.line.stopFollowing();
        insertSuggestion(context, row);
      });
      // Queued after the insertion, with the values from the moment of choice. For a password
      // `currentInput` is empty, so the typed sentence is not passed on.
      enqueue({ type: "onSelectSuggestion", params: { suggestion: row.item, index, currentInput } });
    }),
  },
}).createMachine({
  // A function, so that each actor gets its own `TypedLine` and `SuggestionsDb`. The status starts
  // as "completed" because any other value makes the selectors hold back path rows, and no listing
  // has been asked for yet.
  context: ({ input }) => ({
    ...input,
    line: new TypedLine(input.mediator),
    db: new SuggestionsDb(),
    rows: [],
    activeIndex: -1,
    pathsFetchingStatus: "completed",
    isPaused: false,
  }),
  invoke: {
    id: "terminal",
    src: "TerminalEventsActor",
    // `context` here is the one from the start. Its `line`, `db` and `mediator` stay the same
    // objects, but `assign` makes a new context for changed rows or strategy, so current values
    // have to come from `getSnapshot`.
    input: ({ context, self }) => ({ context, getSnapshot: () => self.getSnapshot() }),
  },
  on: {
    input: {
      target: ".active.autocomplete",
      actions: assign({ lastStrategy: ({ event }) => event.strategy }),
    },
    syncPaths: { actions: "storePaths" },
    passwordPromptDetected: { guard: ({ event }) => event.isShown, target: ".active.password" },
    selectSuggestion: [
      { guard: choosesAction("error") },
      { guard: choosesAction("activate"), target: ".activatingWithUi" },
      {
        guard: choosesAction("add-identity"),
        target: ".active.password",
        actions: ["choose", "onAddNewPassword"],
      },
      {
        guard: choosesAction("generate-command", "retry", "error-retry"),
        target: ".active.generation",
        actions: ["choose", "onConvertTextToCommand"],
      },
      { target: ".idle", actions: "choose" },
    ],
    dismiss: {
      target: ".idle",
      actions: [
        ({ context }) => context.line.stopFollowing(),
        { type: "onDismiss", params: ({ event }) => ({ reason: event.reason }) },
      ],
    },
    close: ".idle",
    disconnected: ".idle",
    pause: { actions: assign({ isPaused: true }) },
    resume: { actions: assign({ isPaused: false }) },
    shellIntegrationSkipped: { guard: shouldOfferActivation, target: ".shouldActivate" },
    shellIntegrationStarted: { actions: step("Initiated", false) },
    shellIntegrationActivated: { actions: ["onShellIntegrationActivated", step("Succeeded", false)] },
    shellIntegrationFailed: { actions: step("Failed", false) },
  },
  initial: "idle",
  states: {
    idle: { id: "idle", entry: "clearRows", on: { dismiss: {}, close: {}, selectSuggestion: {} } },

    shouldActivate: {
      entry: [
        assign({ rows: [activationOffer], activeIndex: -1 }),
        ({ context: { mediator } }) => {
          // Noted when the offer appears, not when it is answered, so an offer that typing has
          // closed counts as made.
          memoryOf(mediator).offeredConnectionId = mediator.currentConnection?.id;
        },
      ],
      on: {
        typing: "idle",
        dismiss: [refuseActivation, "idle"],
        updateActiveSuggestion: { target: "navigating.activation", actions: "move" },
      },
    },

    activatingWithUi: {
      entry: ["clearRows", sendTo("terminal", { type: "ACTIVATE" })],
      on: {
        shellIntegrationStarted: { actions: step("Initiated", true) },
        shellIntegrationActivated: {
          target: "idle",
          actions: ["onShellIntegrationActivated", step("Succeeded", true)],
        },
        shellIntegrationFailed: { target: "idle", actions: ["onFailedToActivate", step("Failed", true)] },
        // The set-up types into the terminal and switches its screens.
        input: {},
        close: {},
        dismiss: {},
      },
    },

    /** The popup shows rows, but none of them is active. */
    active: {
      initial: "autocomplete",
      on: { updateActiveSuggestion: { target: "navigating.regular", actions: "move" } },
      states: {
        autocomplete: {
          entry: "listLine",
          on: { syncPaths: { actions: ["storePaths", "listLine"] } },
        },
        password: {
          entry: "listPasswords",
          on: {
            typing: "#idle",
            passwordPromptDetected: "#idle",
            // The user may be back from adding an identity.
            resume: { actions: [assign({ isPaused: false }), "listPasswords"] },
            updateActiveSuggestion: { target: "#navigating.password", actions: "move" },
          },
        },
        generation: {
          initial: "requesting",
          on: { typing: "#idle" },
          states: {
            requesting: {
              entry: "clearRows",
              invoke: {
                src: "generateCommand",
                // Nothing in `generation` changes `lastStrategy`, so a retry, which enters this
                // state again, sends the same sentence.
                input: ({ context }) => ({ prompt: context.lastStrategy?.sentence ?? "" }),
                onDone: [
                  { guard: ({ event }) => !event.output, target: "#idle" },
                  {
                    target: "answered",
                    actions: [
                      assign({ rows: ({ event }) => generatedRows(event.output!) }),
                      ({ context, event }) => {
                        // The guard of the first `onDone` entry has already sent a missing output
                        // to `idle`, so the assertion holds.
                        const { result } = event.output!;
                        // A control character, such as a carriage return, would act on the shell
                        // instead of becoming text. Such a result is still listed, but does not
                        // replace the line unasked.
                        if (!hasControlCharacter(result)) context.line.replace(result);
                      },
                    ],
                  },
                ],
                onError: {
                  target: "answered",
                  actions: assign({
                    // A failure becomes rows too, so the popup stays open to show it.
                    // `activeIndex` is still -1 from the `clearRows` on entry to `requesting`.
                    rows: ({ event }) => generationFailureRows(explainFailure(event.error)),
                  }),
                },
              },
            },
            answered: {},
          },
        },
      },
    },

    navigating: {
      id: "navigating",
      initial: "regular",
      invoke: { src: "PopupKeyboardActor", input: ({ context }) => context.mediator.terminalApi },
      on: {
        updateActiveSuggestion: { actions: "move" },
        typing: "idle",
        // The late echo of a key that was pressed before the list was entered.
        input: {},
      },
      states: {
        regular: {},
        password: { on: { passwordPromptDetected: "#idle" } },
        activation: { on: { dismiss: [refuseActivation, "#idle"] } },
      },
    },
  },
});
