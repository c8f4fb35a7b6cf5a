import { useEffect, useRef, useState } from "react";
import { logger } from "#shared/logger/logger.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useReport } from "../use-report.ts";
import {
  analyzePasswordStrength,
  isPasswordLevelValid,
  type PasswordFeedback,
  type PasswordOptions,
} from "./analyze-password-strength.ts";
import { haveIBeenPwned } from "./have-i-been-pwned.ts";

export interface StrengthState extends PasswordFeedback {
  status: "idle" | "analyzing" | "valid" | "checking" | "stolen" | "not-stolen" | "failed";
}

const ANALYZE_DELAY = 300;
/** A check that ends sooner would only flicker. */
const MIN_HIBP_CHECK_TIME = 1000;

const untouched: StrengthState = { level: "empty", warning: "", suggestions: [], status: "idle" };

/** Rates a new password once the user pauses. Pass all but `isPasswordValidForSignUp` to `PasswordStrength`. */
export function usePasswordStrength(password: string, options: PasswordOptions = {}) {
  const runner = useWorkflows();
  const report = useReport();
  const [rating, setRating] = useState({ text: "", state: untouched });
  const latestOptions = useRef(options);
  latestOptions.current = options;
  /** Aborted as soon as the text changes: whatever was begun for it has nothing more to say then. */
  const sameText = useRef<AbortSignal>(undefined);

  const change = (changes: Partial<StrengthState>, text?: string) =>
    setRating((former) => ({ text: text ?? former.text, state: { ...former.state, ...changes } }));

  useEffect(() => {
    if (!password) return setRating({ text: "", state: untouched });
    const controller = new AbortController();
    sameText.current = controller.signal;
    const analyze = async () => {
      change({ status: "analyzing" });
      try {
        const feedback = await analyzePasswordStrength(password, latestOptions.current);
        const status = isPasswordLevelValid(feedback.level) ? "valid" : "idle";
        if (!controller.signal.aborted) change({ ...feedback, status }, password);
      } catch (error) {
        logger.exception("The strength of a password could not be rated", error);
        if (!controller.signal.aborted) change({ status: "failed" }, password);
      }
    };
    const timer = setTimeout(analyze, ANALYZE_DELAY);
    return () => {
      clearTimeout(timer);
      controller.abort();
    };
  }, [password]);

  const isCurrent = rating.text === password;
  const checkHIBP = async () => {
    const signal = sameText.current;
    if (!signal || !isCurrent) return;
    change({ status: "checking" });
    const pause = new Promise((resolve) => setTimeout(resolve, MIN_HIBP_CHECK_TIME));
    const [outcome] = await Promise.allSettled([haveIBeenPwned(runner, password, signal), pause]);
    if (signal.aborted) return;
    if (outcome.status === "rejected") return change({ status: "failed" });
    change(outcome.value ? { level: "unsafe", status: "stolen" } : { status: "not-stolen" });
    report("passwordCheckedWithHIBP", { leaked: outcome.value ? "yes" : "no" });
  };

  const { status } = rating.state;
  const isPasswordValidForSignUp = isCurrent && (status === "valid" || status === "not-stolen");
  return { ...rating.state, checkHIBP, isPasswordValidForSignUp };
}
