/*
 * Draws the screens that replace a failed step: one can only be closed, the other offers another
 * try. The main action is the step's own submission, and its button has the focus, so Enter is
 * enough.
 */
import { ErrorEmblem, OfflineEmblem } from "../kit/icons/emblems.tsx";
import { SecondButton, Step, SubmitButton } from "./parts/step.tsx";

// What a wizard shows in the place of a step that has failed.

export function GenericError({ onClose, customText }: { onClose(): void; customText?: string }) {
  return (
    <Step picture={ErrorEmblem} title={customText ?? "Couldn’t set vault permissions"} onSubmit={onClose}>
      <SubmitButton autoFocus>Close</SubmitButton>
    </Step>
  );
}

export function NetworkError({ onTryAgain, onBack }: { onTryAgain(): void; onBack?(): void }) {
  // Back appears only if the caller gives `onBack`, so a flow with nowhere to return to leaves it
  // out.
  return (
    <Step
      picture={OfflineEmblem}
      title="Connection error"
      description="Please check your internet connection and try again"
      onSubmit={onTryAgain}
    >
      <SubmitButton autoFocus>Try again</SubmitButton>
      {onBack && <SecondButton onClick={() => onBack()}>Back</SecondButton>}
    </Step>
  );
}
