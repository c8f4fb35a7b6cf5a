/*
 * Keeps the place in a list of steps as an index that moves only within the list.
 */
import { useState } from "react";

/** Steps through the pages of a dialog. */
export function useWizard<Step>(steps: readonly Step[]) {
  const [position, setPosition] = useState(0);
  return {
    currentStep: steps[position],
    // With three steps it stops at 2; with none it stays at 0.
    forward: () => setPosition((current) => Math.min(current + 1, Math.max(steps.length - 1, 0))),
    backward: () => setPosition((current) => Math.max(current - 1, 0)),
    to: (step: Step) => {
      const wanted = steps.indexOf(step);
      if (wanted >= 0) setPosition(wanted);
    },
  };
}
