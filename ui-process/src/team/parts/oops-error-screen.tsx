/*
 * Shows a failed request as a wizard screen with a way back and, where it can help, a way to try
 * again. One test of the error picks both the text and the buttons, so the two stay in step.
 */
import { explainFailure } from "#shared/failure.ts";
import { redirectToSupportFormPage } from "../../base/desktop/external-links.ts";
import { ErrorEmblem } from "../../kit/icons/emblems.tsx";
import { Button, InlineButton } from "../../kit/index.ts";
import { badRequestError } from "../../sign-in/sign-in-errors.ts";
import { WizardScreen } from "./wizard.tsx";

interface OopsErrorScreenProps {
  /** What the request has failed with. */
  error?: unknown;
  onBack(): void;
  /** Sends the same again, which is no use to an input that the service has refused. */
  onRetry?(): void;
}

export function OopsErrorScreen({ error, onBack, onRetry }: OopsErrorScreenProps) {
  // A refusal shows the explanation drawn from the error itself and drops Retry, even when
  // `onRetry` is given. Other failures get the general text with the support link, and Retry only
  // if the caller passed `onRetry`.
  const isRefused = badRequestError(error);
  return (
    <WizardScreen
      picture={<ErrorEmblem />}
      title="Something went wrong"
      description={
        isRefused ? (
          explainFailure(error)
        ) : (
          <>
            We couldn't process your request. Please retry or{" "}
            <InlineButton color="accent" underline onClick={redirectToSupportFormPage}>
              contact support.
            </InlineButton>
          </>
        )
      }
      left={
        <Button variant="ghost" onClick={() => onBack()}>
          Back
        </Button>
      }
      right={
        onRetry &&
        !isRefused && (
          <Button color="accent" autoFocus onClick={() => onRetry()}>
            Retry
          </Button>
        )
      }
    />
  );
}
