/*
 * Gives a component the first MultiKey in the store, or undefined if there is none, with a
 * presenter for the team's name.
 */
import { createSelector } from "@reduxjs/toolkit";
import { useMemo } from "react";
import { useSelector } from "react-redux";
import { MultiKey } from "#shared/records/multi-key.ts";
import { MultiKeyPresenter } from "#shared/records/presenters.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { teamNameSelector } from "#shared/state/user.ts";

/**
 * Memoized on the stored fields: a new record on each call would make `useSelector` render again
 * after every action.
 */
const multiKeySelector = createSelector(
  (state: RootState) => state.entities.multikeys[0],
  (fields) => fields && new MultiKey(fields),
);

/** The team's MultiKey, if it still has one, and how to show it. */
export function useMultiKey() {
  const teamName = useSelector(teamNameSelector);
  const presenter = useMemo(() => MultiKeyPresenter(teamName), [teamName]);
  return { multiKey: useSelector(multiKeySelector), presenter };
}
