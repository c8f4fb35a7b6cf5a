import { useState } from "react";
import { redirectToOtherTypeSupportFormPage } from "../../base/desktop/external-links.ts";
import { useTimer } from "../../kit/hooks/small-hooks.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { Address, Link, Note, Step, SubmitButton } from "./step.tsx";

/** Nobody can have opened the mail sooner. */
const IP_CONFIRMATION_ATTEMPT_DELAY = 5000;

interface DeviceConfirmationProps {
  picture?: Icon;
  title: string;
  email: string;
  isLoggingIn: boolean;
  isLoggedIn: boolean;
  onRetry(): void;
}

/** For a log-in that the service wants confirmed through a link in a mail. */
export function DeviceConfirmation({
  email,
  isLoggingIn,
  isLoggedIn,
  onRetry,
  ...header
}: DeviceConfirmationProps) {
  const [askedAt, setAskedAt] = useState(Date.now);
  const isWaiting = useTimer(askedAt, IP_CONFIRMATION_ATTEMPT_DELAY) > 0;
  return (
    <Step
      {...header}
      description={
        <>
          For extra security, a verification email has been sent to <Address email={email} />
        </>
      }
      onSubmit={() => {
        setAskedAt(Date.now());
        onRetry();
      }}
    >
      <SubmitButton
        disabled={isWaiting || isLoggedIn}
        progress={isLoggingIn}
        leftIcon={isWaiting && !isLoggingIn && !isLoggedIn && <CircularProgress size={13} aria-hidden />}
      >
        {isLoggedIn ? "Successfully logged in" : "I have verified this device"}
      </SubmitButton>
      <Note small>
        Didn't get email?&nbsp; <Link onClick={redirectToOtherTypeSupportFormPage}>Contact us</Link>
      </Note>
    </Step>
  );
}
