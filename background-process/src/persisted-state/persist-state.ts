import type { Store } from "@reduxjs/toolkit";
import type { Dispose } from "#shared/dispose.ts";
import { logger } from "#shared/logger/logger.ts";
import { rehydrate } from "#shared/state/lifecycle.ts";
import { type PersistedKey, type PersistedState, persistedKeys } from "#shared/state/persisted-keys.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { StateFile } from "./state-file.ts";

/**
 * Restores the state of the last run for all processes, then stores every change. Call it once, after the store has
 * begun to follow the main process.
 */
export function persistState(store: Store<RootState>, userDataPath: string): Dispose {
  const file = new StateFile(userDataPath);
  let stored: PersistedState = {};

  const storeChanges = () => {
    const state = store.getState();
    if (!state.lifecycle.hydrated) return;
    const current = pickPersisted(state);
    if (keys.every((key) => current[key] === stored[key])) return;
    stored = current;
    file.save(withoutPassingFields(current));
  };

  const unsubscribe = store.subscribe(storeChanges);
  // In a restarted background process the state is already loaded, and may be newer than the file.
  if (store.getState().lifecycle.hydrated) storeChanges();
  else store.dispatch(rehydrate(readStoredState(file)));

  return () => {
    unsubscribe();
    file.flush();
  };
}

function readStoredState(file: StateFile): PersistedState {
  try {
    return pickPersisted(file.read());
  } catch (error) {
    logger.exception("Failed to restore the persisted state", error);
    return {};
  }
}

const keys = Object.keys(persistedKeys) as PersistedKey[];

function pickPersisted(state: Partial<Record<string, unknown>>): PersistedState {
  return Object.fromEntries(keys.flatMap((key) => (key in state ? [[key, state[key]]] : [])));
}

function withoutPassingFields(state: PersistedState): PersistedState {
  return Object.fromEntries(
    Object.entries(state).map(([key, value]) => {
      const kept = { ...(value as Record<string, unknown>) };
      for (const field of persistedKeys[key as PersistedKey]) delete kept[field];
      return [key, kept];
    }),
  );
}
