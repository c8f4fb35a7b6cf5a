import { redirectToSupportFormPage } from "../../base/desktop/external-links.ts";
import { ErrorEmblem } from "../../kit/icons/emblems.tsx";
import { Button, InlineButton } from "../../kit/index.ts";
import { WizardScreen } from "./wizard.tsx";

/** Offers "Retry" only where there is something to send again. */
export function OopsErrorScreen({ onBack, onRetry }: { onBack(): void; onRetry?(): void }) {
  return (
    <WizardScreen
      picture={<ErrorEmblem />}
      title="Something went wrong"
      description={
        <>
          We couldn't process your request. Please retry or{" "}
          <InlineButton color="accent" underline onClick={redirectToSupportFormPage}>
            contact support.
          </InlineButton>
        </>
      }
      left={
        <Button variant="ghost" onClick={() => onBack()}>
          Back
        </Button>
      }
      right={
        onRetry && (
          <Button color="accent" autoFocus onClick={() => onRetry()}>
            Retry
          </Button>
        )
      }
    />
  );
}
