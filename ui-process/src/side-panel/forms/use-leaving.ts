import { useLayoutEffect, useRef } from "react";
import type { leaveForm } from "../../forms/slider/leave-form.ts";

interface LeavingRules {
  isOpen: boolean;
  /** Saves the form, or asks what becomes of it. */
  leave: () => ReturnType<typeof leaveForm> | undefined;
  /** Saves the form if that is possible, and asks nothing. */
  save: () => void;
  onLeft: () => void;
}

/**
 * Closes a form beside the terminal once it may be left, and asks only once, however often that is tried. A form that is
 * open when its tab or window closes is saved.
 */
export function useLeaving(rules: LeavingRules): () => Promise<void> {
  const isLeaving = useRef(false);
  const latest = useRef(rules);
  latest.current = rules;
  // As a layout effect it ends before the form's own parts do.
  useLayoutEffect(() => {
    const saveOpenForm = () => {
      if (latest.current.isOpen) latest.current.save();
    };
    window.addEventListener("pagehide", saveOpenForm);
    return () => {
      window.removeEventListener("pagehide", saveOpenForm);
      saveOpenForm();
    };
  }, []);
  return async () => {
    if (isLeaving.current) return;
    isLeaving.current = true;
    const outcome = await rules.leave();
    isLeaving.current = false;
    if (outcome === "leave") rules.onLeft();
  };
}
