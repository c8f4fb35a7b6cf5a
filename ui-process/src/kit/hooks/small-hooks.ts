import { useEffect, useReducer, useState } from "react";

const TIMER_STEP_MS = 200;

/** Milliseconds that remain of a span of time, kept current until none are left. */
export function useTimer(startTime: number, length: number): number {
  const remaining = () => Math.max(0, startTime + length - Date.now());
  const refresh = useForceUpdate();
  const isRunning = remaining() > 0;

  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(refresh, TIMER_STEP_MS);
    return () => clearInterval(timer);
  }, [isRunning, refresh]);

  return remaining();
}

/** One random id for as long as the component lives. */
export function useUuid(): string {
  return useState(() => crypto.randomUUID())[0];
}

export function useForceUpdate(): () => void {
  return useReducer((count: number) => count + 1, 0)[1];
}
