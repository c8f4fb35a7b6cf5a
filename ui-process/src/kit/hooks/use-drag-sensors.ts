import { PointerSensor, type PointerSensorProps, useSensor, useSensors } from "@dnd-kit/core";
import { flushSync } from "react-dom";

/** A press that moves further than this many pixels is no click. */
export const DRAG_DISTANCE = 5;

const options = { activationConstraint: { distance: DRAG_DISTANCE } };

/**
 * The library tells the end of a drag only if it has drawn the beginning. A hand that moves while it clicks begins and
 * ends one within a frame, so the beginning is drawn at once. Without that, the drag would never end for its context.
 */
class PromptPointerSensor extends PointerSensor {
  constructor(props: PointerSensorProps) {
    super({ ...props, onStart: (coordinates) => flushSync(() => props.onStart(coordinates)) });
  }
}

/** What every drag context of a window takes as its sensors. */
export const useDragSensors = () => useSensors(useSensor(PromptPointerSensor, options));
