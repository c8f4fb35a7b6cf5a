import type { ComponentType } from "react";
import { StepLayer } from "../../sign-in/parts/step.tsx";
import type { FaceProps, ImportWizard } from "../use-import-state-machine.ts";

/** A face with the states that it is shown in. */
export type Face = [ComponentType<FaceProps>, ...states: ImportWizard["state"][]];

/** Shows the face of the wizard's state. Faces cross-fade, and each starts afresh when it comes back. */
export function ImportFaces({ faces, ...props }: FaceProps & { faces: readonly Face[] }) {
  return faces.map(([Face, ...states]) => (
    <StepLayer key={states[0]} in={states.includes(props.wizard.state)}>
      <Face {...props} />
    </StepLayer>
  ));
}
