import { useCallback } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import {
  type ConnectionStepValues,
  connectionStepSelector,
  type StepName,
  updateConnectionStep,
} from "./flow-steps-state.ts";

type Values<Name extends StepName> = NonNullable<ConnectionStepValues[Name]>;

/** What the user has entered on a page for this connection. It outlives the page and never leaves the window. */
export function useStepValues<Name extends StepName>(connectionId: string, stepName: Name) {
  const dispatch = useDispatch();
  const values = useSelector((state: UiState) => connectionStepSelector(state, connectionId, stepName));
  const update = useCallback(
    (stepProps: Partial<Values<Name>>) =>
      void dispatch(updateConnectionStep({ step: { stepName, stepProps } as never, connectionId })),
    [dispatch, stepName, connectionId],
  );
  return [(values ?? {}) as Values<Name>, update] as const;
}
