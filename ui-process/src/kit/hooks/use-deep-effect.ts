import { type DependencyList, type EffectCallback, useEffect, useRef } from "react";
import { deepEqual } from "#shared/deep-equal.ts";

/** An effect that runs again only when an input holds something else, not when an equal object replaces it. */
export function useDeepEffect(effect: EffectCallback, inputs: DependencyList): void {
  const kept = useRef(inputs);
  if (!deepEqual(kept.current, inputs)) kept.current = inputs;
  useEffect(effect, [kept.current]);
}
