/*
 * Draws the bell with and without a dot from one shared outline.
 */
import { createIcon } from "../../kit/icons/create-icon.tsx";

const frame = {
  width: 16,
  height: 16,
  stroke: "currentColor",
  strokeWidth: 1.5,
  strokeLinecap: "round",
  strokeLinejoin: "round",
  overflow: "visible",
} as const;
const bell = (
  <path d="M3.75 6a4.25 4.25 0 0 1 8.5 0c0 3.25.75 4.5 1.75 5.75H2C3 10.5 3.75 9.25 3.75 6zM6.5 14.5h3" />
);

export const BellIcon = createIcon("BellIcon", frame, bell);

/**
 * The dot reaches from -0.5 to 6.5 in height, so without the frame's visible overflow its top
 * would be cut off.
 */
export const ActiveBellIcon = createIcon(
  "ActiveBellIcon",
  frame,
  <>
    {bell}
    <circle cx={12.5} cy={3} r={3.5} fill="var(--blue)" stroke="none" />
  </>,
);
