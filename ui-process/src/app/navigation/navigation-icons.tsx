import type { ReactNode } from "react";
import { createIcon } from "../../kit/icons/create-icon.tsx";

/** Strokes of one width whose outer edges are on whole pixels, so that the icons look sharp side by side. */
export const createLineIcon = (name: string, drawing: ReactNode) =>
  createIcon(
    name,
    {
      width: 16,
      height: 16,
      stroke: "currentColor",
      strokeWidth: 1.5,
      strokeLinecap: "round",
      strokeLinejoin: "round",
    },
    drawing,
  );

export const MenuIcon = createLineIcon(
  "MenuIcon",
  <path d="M1.75 3.75h12.5M1.75 7.75h12.5M1.75 11.75h12.5" />,
);

export const VaultsIcon = createLineIcon(
  "VaultsIcon",
  <>
    <rect x={1.75} y={1.75} width={12.5} height={11.5} rx={2} />
    <circle cx={8} cy={7.5} r={2.25} />
    <path d="M4.25 13.5v1M11.75 13.5v1" />
  </>,
);

export const ServersIcon = createLineIcon(
  "ServersIcon",
  <>
    <rect x={1.75} y={1.75} width={12.5} height={5} rx={1.5} />
    <rect x={1.75} y={9.25} width={12.5} height={5} rx={1.5} />
    <path d="M4.75 4.25h.01M4.75 11.75h.01" strokeWidth={2} />
  </>,
);

export const KeyIcon = createLineIcon(
  "KeyIcon",
  <>
    <circle cx={5.25} cy={10.75} r={3.5} />
    <path d="M7.75 8.25l6-6M11.25 4.75l2 2" />
  </>,
);

export const ForwardingIcon = createLineIcon(
  "ForwardingIcon",
  <path d="M1.75 4.75h12.5M11.5 2l2.75 2.75L11.5 7.5M14.25 11.25H1.75M4.5 8.5l-2.75 2.75L4.5 14" />,
);

export const BracesIcon = createLineIcon(
  "BracesIcon",
  <path d="M6 1.75H5.5a2 2 0 0 0-2 2v2c0 1.25-.75 2-1.75 2.25 1 .25 1.75 1 1.75 2.25v2a2 2 0 0 0 2 2H6M10 1.75h.5a2 2 0 0 1 2 2v2c0 1.25.75 2 1.75 2.25-1 .25-1.75 1-1.75 2.25v2a2 2 0 0 1-2 2H10" />,
);

export const KnownIcon = createLineIcon(
  "KnownIcon",
  <path d="M8 1.75l5.5 2V8c0 3.1-2.2 5.2-5.5 6.25C4.7 13.2 2.5 11.1 2.5 8V3.75zM5.5 8l1.75 1.75 3.25-3.5" />,
);

export const LogsIcon = createLineIcon(
  "LogsIcon",
  <>
    <circle cx={8} cy={8} r={6.25} />
    <path d="M8 4.5V8l2.25 1.75" />
  </>,
);

export const FolderIcon = createLineIcon(
  "FolderIcon",
  <path d="M1.75 4.25v7.5a1.5 1.5 0 0 0 1.5 1.5h9.5a1.5 1.5 0 0 0 1.5-1.5v-6a1.5 1.5 0 0 0-1.5-1.5H8L6.25 2.75h-3a1.5 1.5 0 0 0-1.5 1.5z" />,
);

export const PersonIcon = createLineIcon(
  "PersonIcon",
  <>
    <circle cx={8} cy={4.75} r={3} />
    <path d="M2.25 14.25c.4-2.9 2.7-4 5.75-4s5.35 1.1 5.75 4" />
  </>,
);

export const SlidersIcon = createLineIcon(
  "SlidersIcon",
  <>
    <path d="M1.75 4.75h5.5M11.75 4.75h2.5M1.75 11.25h2.5M8.75 11.25h5.5" />
    <circle cx={9.5} cy={4.75} r={2} />
    <circle cx={6.5} cy={11.25} r={2} />
  </>,
);
