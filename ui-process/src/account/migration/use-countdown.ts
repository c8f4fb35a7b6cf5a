import { useState } from "react";
import { useTimer } from "../../kit/hooks/small-hooks.ts";

/** Whole seconds that remain of a wait, and the function that starts one. */
export function useCountdown(): [seconds: number, start: (waitMs: number) => void] {
  const [wait, setWait] = useState({ from: 0, ms: 0 });
  return [Math.ceil(useTimer(wait.from, wait.ms) / 1000), (ms) => setWait({ from: Date.now(), ms })];
}
