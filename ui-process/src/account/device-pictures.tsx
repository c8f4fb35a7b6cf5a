import type { Icon } from "../kit/icons/create-icon.tsx";

const body = { fill: "var(--dark-grey-1)", stroke: "var(--dark-grey-6)", strokeWidth: 3 };

/** A prompt and a few lines of output. */
function TerminalLines({ x, y, widths }: { x: number; y: number; widths: number[] }) {
  return (
    <g fill="none" strokeLinecap="round" strokeLinejoin="round" transform={`translate(${x} ${y})`}>
      <path d="M0 0l4 4-4 4M10 8h7" stroke="var(--green)" strokeWidth={2} />
      <path
        d={widths.map((width, line) => `M0 ${20 + line * 10}h${width}`).join("")}
        stroke="var(--dark-grey-5)"
        strokeWidth={4}
      />
    </g>
  );
}

export function PhonePicture({ icon: PlatformIcon }: { icon: Icon }) {
  return (
    <svg aria-hidden="true" width={104} height={200} color="var(--blue)">
      <rect x={2} y={2} width={100} height={196} rx={18} {...body} />
      <rect x={38} y={11} width={28} height={6} rx={3} fill="var(--dark-grey-5)" />
      <TerminalLines x={18} y={36} widths={[62, 44, 54]} />
      <PlatformIcon x={32} y={118} width={40} height={40} />
    </svg>
  );
}

export function LaptopPicture({ icon: PlatformIcon }: { icon: Icon }) {
  return (
    <svg aria-hidden="true" width={230} height={142} color="var(--blue)" style={{ flexShrink: 0 }}>
      <rect x={20} y={2} width={190} height={126} rx={10} {...body} />
      <path d="M0 130h230v3a8 8 0 0 1-8 8H8a8 8 0 0 1-8-8z" fill="var(--dark-grey-6)" />
      <TerminalLines x={38} y={20} widths={[96, 58, 78]} />
      <PlatformIcon x={152} y={72} width={40} height={40} />
    </svg>
  );
}
