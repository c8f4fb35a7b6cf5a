import type { SyntheticEvent } from "react";

/** Runs the handler only for events on the element itself, such as a click on the space around its content. */
export const whenTargetIsSelf =
  <Event extends SyntheticEvent>(handler: (event: Event) => unknown) =>
  (event: Event): void => {
    if (event.target === event.currentTarget) handler(event);
  };
