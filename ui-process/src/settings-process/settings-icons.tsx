/*
 * Draws the line icons for the settings tabs and the footer, each from a name and a few SVG shapes
 * given to createLineIcon. The shapes are laid out around the point 8, 8, and a new icon should
 * keep to that to line up with its neighbours.
 */
import { createLineIcon } from "../app/navigation/navigation-icons.tsx";

export const TerminalIcon = createLineIcon(
  "TerminalIcon",
  <>
    <rect x={1.75} y={2.25} width={12.5} height={11.5} rx={2} />
    <path d="M4.75 6l2 2-2 2M8.75 10.25h2.5" />
  </>,
);

/**
 * The keys are strokes 0.01 long, which appear as dots when line caps are round. The longer stroke
 * below them is the space bar.
 */
export const KeyboardIcon = createLineIcon(
  "KeyboardIcon",
  <>
    <rect x={0.75} y={3.25} width={14.5} height={9.5} rx={2} />
    <path d="M4 6.5h.01M6.67 6.5h.01M9.33 6.5h.01M12 6.5h.01M5.25 9.75h5.5" />
  </>,
);

export const CodeIcon = createLineIcon(
  "CodeIcon",
  <path d="M4.5 4.75L1.25 8l3.25 3.25M11.5 4.75L14.75 8l-3.25 3.25M9.25 2.75l-2.5 10.5" />,
);

export const FlaskIcon = createLineIcon(
  "FlaskIcon",
  <path d="M5.25 1.75h5.5M6.25 1.75v4.5L2.6 12.3a1.3 1.3 0 0 0 1.1 1.95h8.6a1.3 1.3 0 0 0 1.1-1.95L9.75 6.25v-4.5M4.25 10h7.5" />,
);

/**
 * The arc runs from the top of the circle to its bottom, 12.5 units or twice the radius, and its
 * filled right half stands for the dark side.
 */
export const ThemeIcon = createLineIcon(
  "ThemeIcon",
  <>
    <circle cx={8} cy={8} r={6.25} />
    <path d="M8 1.75a6.25 6.25 0 0 1 0 12.5z" fill="currentColor" />
  </>,
);

export const BookIcon = createLineIcon(
  "BookIcon",
  <path d="M8 4.25c-1.5-1.3-3.7-1.5-6.25-1.5v9.5c2.55 0 4.75.2 6.25 1.5m0-9.5c1.5-1.3 3.7-1.5 6.25-1.5v9.5c-2.55 0-4.75.2-6.25 1.5m0-9.5v9.5" />,
);

export const BulbIcon = createLineIcon(
  "BulbIcon",
  <path d="M5.75 11.25v-1.2a4.5 4.5 0 1 1 4.5 0v1.2zM6.25 14.25h3.5" />,
);

export const BugIcon = createLineIcon(
  "BugIcon",
  <>
    <rect x={4.25} y={4.75} width={7.5} height={9.5} rx={3.5} />
    <path d="M6 4.75V4a2 2 0 0 1 4 0v.75M1.5 9.25h2.75M11.75 9.25h2.75M2.25 4.75l2.25 2M13.75 4.75l-2.25 2M2.25 13.75l2.25-1.75M13.75 13.75L11.5 12" />
  </>,
);

export const StarIcon = createLineIcon(
  "StarIcon",
  <path d="M8 1.75l1.9 4 4.35.6-3.15 3.05.75 4.35L8 11.7l-3.85 2.05.75-4.35-3.15-3.05 4.35-.6z" />,
);

/**
 * The three short strokes share their heights, 3.75, 8 and 12.25, with the lines, as bullets of a
 * list.
 */
export const ChangesIcon = createLineIcon(
  "ChangesIcon",
  <path d="M5.75 3.75h8.5M5.75 8h8.5M5.75 12.25h8.5M2.25 3.75h.01M2.25 8h.01M2.25 12.25h.01" />,
);
