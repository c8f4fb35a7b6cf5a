/*
 * Leads a dialog through a series of questions by putting state updates and waiting for the
 * actions that answer them. A caller runs one step after another, then the success screen, then
 * the closing. After each answer the state shows "process" until the next question or success
 * replaces it. Whether the dialog was shown and when the last answer came are kept between calls:
 * the first decides if there is anything to finish or close, the second how long the current
 * screen must still stay.
 */
import { call, delay, put, race, take } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { closeDialog, destroyDialog, handleShowDialog } from "#shared/actions/dialogs.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { type ChangeVaultRequest, changingVaultWizard } from "#shared/actions/vaults.ts";
import { windowDestroyed } from "#shared/actions/windows.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import {
  type ChangeVaultQuestion,
  changeVaultWizardRemoved,
  changeVaultWizardUpdated,
} from "#shared/state/change-vault-wizards.ts";
import { type BackReferences, NO_BACK_REFERENCES } from "#shared/vaults/transfer.ts";

/** A screen that went sooner would only flicker. */
const MIN_STEP_MS = 300;
const SUCCESS_MS = 1000;

/**
 * The action's payload wraps the answer next to the wizardID, hence the second "payload": this
 * type is the inner one alone.
 */
type AnswerTo<Step extends ChangeVaultQuestion> = ReturnType<
  (typeof changingVaultWizard)[Step]
>["payload"]["payload"];

/** The "ChangeVault" dialog of one request, as the background leads it. It opens with the first question. */
export class WizardDialog {
  wasShown = false;
  readonly windowId: number;
  readonly #request: ChangeVaultRequest;
  /**
   * Negative infinity makes the remaining time negative too, so the first question appears without
   * a wait.
   */
  #answeredAt = Number.NEGATIVE_INFINITY;

  constructor(request: ChangeVaultRequest, windowId: number) {
    this.#request = request;
    this.windowId = windowId;
  }

  /** Throws the user's cancellation when the dialog or its window goes instead. */
  *runWizardStep<Step extends ChangeVaultQuestion>(
    step: Step,
    backReferences: BackReferences = NO_BACK_REFERENCES,
  ): Workflow<AnswerTo<Step>> {
    const { wizardID } = this.#request;
    // The take for closing comes first, so it is already listening when the question is put.
    // Whichever side wins, the race cancels the other, including a question still waiting for its
    // turn to appear.
    const { closed, answer } = yield* race({
      closed: take(this.#isClosing),
      answer: call(() => this.#ask(step, backReferences)),
    });
    // Test the closing and not the answer, because an answer may carry no payload and be
    // undefined.
    if (closed) throw new UserCancelDialogueError();
    this.#answeredAt = performance.now();
    yield* put(changeVaultWizardUpdated({ wizardID, step: "process" }));
    return answer as AnswerTo<Step>;
  }

  *showSuccess(): Workflow {
    if (!this.wasShown) return;
    // The outcome is ignored on purpose: closing the dialog now merely ends the wait early and,
    // unlike in a question, throws nothing.
    yield* race([take(this.#isClosing), call(() => this.#stayOnSuccess())]);
  }

  *close(): Workflow {
    if (!this.wasShown) return;
    yield* put(closeDialog(this.#request.wizardID));
    yield* put(changeVaultWizardRemoved(this.#request.wizardID));
  }

  *#ask(step: ChangeVaultQuestion, backReferences: BackReferences): Workflow<unknown> {
    const { windowId } = this;
    const { wizardID, entities, targetState, operation } = this.#request;
    yield* this.#letStepStay();
    // Only the first update brings the window, the entities and the target. Later ones carry just
    // the step and its back references.
    const start = this.wasShown ? {} : { windowId, entities, targetState };
    yield* put(changeVaultWizardUpdated({ wizardID, step, backReferences, ...start }));
    if (!this.wasShown) {
      // Set before the dialog is requested, so that close() still clears up if that request fails.
      this.wasShown = true;
      const props = { wizardID, operation: operation.toLowerCase() };
      const dialogData = {
        dialog: "ChangeVault",
        target: windowId,
        props,
        options: { closeOnBackdropClick: false },
      } as const;
      yield* put(handleShowDialog({ dialogData, requestMeta: { requestId: wizardID, windowId } }));
    }
    const answerAction = changingVaultWizard[step];
    // Answers to another step or from another wizard are passed over, so several wizards can wait
    // at the same time.
    const answer = yield* take(
      (action: Action) => answerAction.match(action) && action.payload.wizardID === wizardID,
    );
    return (answer as ReturnType<typeof answerAction>).payload.payload;
  }

  *#stayOnSuccess(): Workflow {
    yield* this.#letStepStay();
    yield* put(changeVaultWizardUpdated({ wizardID: this.#request.wizardID, step: "success" }));
    yield* delay(SUCCESS_MS);
  }

  *#letStepStay(): Workflow {
    // With an answer at 1000 ms and a call at 1120 ms, 180 ms are left to wait. At 1400 ms the
    // result is -100 and there is no delay.
    const leftMs = this.#answeredAt + MIN_STEP_MS - performance.now();
    if (leftMs > 0) yield* delay(leftMs);
  }

  /** The main process destroys the dialog when its page dies. */
  readonly #isClosing = (action: Action): boolean => {
    const { wizardID } = this.#request;
    if (changingVaultWizard.closed.match(action)) return action.payload.wizardID === wizardID;
    if (closeDialog.match(action) || destroyDialog.match(action)) return action.payload === wizardID;
    return windowDestroyed.match(action) && action.payload === this.windowId;
  };
}
