import { useRef } from "react";
import type { Failure } from "#shared/failure.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import type { SendAccountEvent, SsoResult } from "../account-steps.ts";
import { ENCRYPTION_PASSWORD_DISPLAY } from "../encryption-password.ts";
import { requestTimeoutError, unauthorizedError } from "../sign-in-errors.ts";
import { useReport } from "../use-report.ts";
import { PasswordField, TooManyFailedLoginAttemptsErrorContent } from "./fields.tsx";
import { Address, ErrorLine, Link, Note, Step, SubmitButton } from "./step.tsx";

interface LogInPasswordProps {
  picture?: Icon;
  context: { email: string; password: string; error?: Failure; ssoData?: SsoResult };
  progress: boolean;
  isReLogin: boolean;
  send: SendAccountEvent;
  onForgotPassword(): void;
}

/** The password step of a log-in, in both step-by-step flows. */
export function LogInPassword({
  picture,
  context,
  progress,
  isReLogin,
  send,
  onForgotPassword,
}: LogInPasswordProps) {
  const report = useReport();
  const { email, password, error, ssoData } = context;
  // Kept, or the field would come back while the step fades out.
  const lockOut = useRef<Failure>(undefined);
  if (requestTimeoutError(error)) lockOut.current = error;

  const logIn = () => {
    if (!ssoData?.isSsoLogin) {
      return send({ type: "LOG_IN_WITH_EMAIL", data: { rememberPassword: true, reLogIn: isReLogin } });
    }
    const { accessToken, firebaseToken } = ssoData;
    send({ type: "LOG_IN_WITH_SSO", data: { username: email, accessToken, firebaseToken, isReLogin } });
  };
  return (
    <Step
      picture={picture}
      title={`Enter your ${ENCRYPTION_PASSWORD_DISPLAY}`}
      description={!ssoData?.accessToken && <Address email={email} />}
      onSubmit={logIn}
    >
      {lockOut.current ? (
        <TooManyFailedLoginAttemptsErrorContent error={lockOut.current} />
      ) : (
        <>
          <PasswordField
            value={password}
            error={unauthorizedError(error)}
            onChange={(data) => {
              send({ type: "CHANGE_PASSWORD", data });
              if (unauthorizedError(error)) send({ type: "CLEAR_ERROR" });
            }}
          />
          <ErrorLine error={error} />
          <SubmitButton progress={progress} disabled={!password}>
            Continue
          </SubmitButton>
        </>
      )}
      <Note>
        <Link
          color="var(--text-primary)"
          disabled={progress}
          onClick={() => {
            report("forgotPasswordButtonPressed");
            onForgotPassword();
          }}
        >
          Forgot password?
        </Link>
      </Note>
    </Step>
  );
}
