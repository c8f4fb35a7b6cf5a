import { useRef } from "react";
import type { leaveForm } from "../../forms/slider/leave-form.ts";

/** Closes a form beside the terminal once it may be left, and asks only once, however often that is tried. */
export function useLeaving(
  leave: () => ReturnType<typeof leaveForm> | undefined,
  onLeft: () => void,
): () => Promise<void> {
  const isLeaving = useRef(false);
  return async () => {
    if (isLeaving.current) return;
    isLeaving.current = true;
    const outcome = await leave();
    isLeaving.current = false;
    if (outcome === "leave") onLeft();
  };
}
