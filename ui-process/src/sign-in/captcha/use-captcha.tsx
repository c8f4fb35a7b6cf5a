import { useEffect, useRef, useState } from "react";
import type { SendAccountEvent } from "../account-steps.ts";
import { ReCaptchaError } from "../sign-in-errors.ts";
import { type ReCaptchaApi, ReCaptchaField } from "./recaptcha-field.tsx";

interface CaptchaOptions {
  /** The service has asked for a captcha; as this turns on, the step submits again by itself. */
  isRequired: boolean;
  /** Takes a token before every submission, asked for or not. */
  isAlwaysUsed?: boolean;
  send: SendAccountEvent;
  onSubmit(): void;
}

/** Puts a captcha before a step's submission. The step draws `field` and calls `submit`. */
export function useCaptcha({ isRequired, isAlwaysUsed, send, onSubmit }: CaptchaOptions) {
  const api = useRef<ReCaptchaApi>(null);
  const [isSolving, setSolving] = useState(false);

  const submit = async () => {
    if (!api.current) return onSubmit();
    if (isSolving) return;
    setSolving(true);
    try {
      const token = await api.current.getToken();
      // The user may have left the step meanwhile.
      if (!api.current) return;
      send({ type: "CHANGE_CAPTCHA", data: token });
      onSubmit();
    } catch (error) {
      if (!(error instanceof ReCaptchaError)) throw error;
      if (api.current) send({ type: "CAPTCHA_FAILED", data: error });
    } finally {
      setSolving(false);
    }
  };
  useEffect(() => {
    if (isRequired) void submit();
  }, [isRequired]);

  return { field: (isRequired || isAlwaysUsed) && <ReCaptchaField apiRef={api} />, submit, isSolving };
}
