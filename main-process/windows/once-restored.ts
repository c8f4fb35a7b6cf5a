import type { Dispose } from "#shared/dispose.ts";
import type { MainStore } from "../application/main-store.ts";

/** A limit, because the process that restores the settings may be unable to start. */
const PATIENCE_MS = 3000;

/** Runs the task once the state has the stored settings, or at once if it has them already. */
export function onceRestored(store: MainStore, task: () => void): Dispose {
  if (store.getState().lifecycle.hydrated) {
    task();
    return () => {};
  }
  const stopWaiting = () => {
    unsubscribe();
    clearTimeout(patience);
  };
  const goOn = () => {
    stopWaiting();
    task();
  };
  const unsubscribe = store.subscribe(() => {
    if (store.getState().lifecycle.hydrated) goOn();
  });
  const patience = setTimeout(goOn, PATIENCE_MS);
  return stopWaiting;
}
