import { createIcon, type Icon } from "./create-icon.tsx";

export const PersonSilhouetteIllustration = createIcon(
  "PersonSilhouetteIllustration",
  { width: 41, height: 50 },
  (id) => (
    <>
      <linearGradient id={id("body")} x1={0} y1={0} x2={0} y2={50} gradientUnits="userSpaceOnUse">
        <stop stopColor="#7B7F98" />
        <stop offset={1} stopColor="#5A5E73" />
      </linearGradient>
      <g fill={`url(#${id("body")})`}>
        <circle cx={20.5} cy={12} r={12} />
        <path d="M0 47.5C0 36.2 9.2 28 20.5 28S41 36.2 41 47.5A2.5 2.5 0 0 1 38.5 50h-36A2.5 2.5 0 0 1 0 47.5Z" />
      </g>
    </>
  ),
);

export const SoftGlowCircle = createIcon(
  "SoftGlowCircle",
  { width: 16, height: 16, viewBox: "0 0 1211 1211" },
  (id) => (
    <>
      <radialGradient id={id("glow")}>
        <stop stopColor="#5A5E73" />
        <stop offset={1} stopColor="#5A5E73" stopOpacity={0} />
      </radialGradient>
      <circle cx={605.5} cy={605.5} r={605.5} fill={`url(#${id("glow")})`} />
    </>
  ),
);

export const GreenTickBadge = createIcon(
  "GreenTickBadge",
  { width: 38, height: 38 },
  <>
    <circle cx={19} cy={19} r={19} fill="currentColor" />
    <path
      d="M11 19.5l5.5 5.5L27 13.5"
      stroke="#00CC74"
      strokeWidth={3}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  </>,
);

interface EnvelopeColors {
  body: string;
  flap: string;
  edge: string;
}

const lightEnvelope = { body: "#E6EBED", flap: "#F7F9FA", edge: "#D5DDE0" };
const darkEnvelope = { body: "#3E4257", flap: "#5A5E73", edge: "#32364A" };

/** A closed envelope; with `lines` it flies, and they trail it on the left. */
function createEnvelope(name: string, { body, flap, edge }: EnvelopeColors, lines?: string): Icon {
  const left = lines ? 51 : 0;
  return createIcon(name, { width: 70 + left, height: 45 }, (id) => (
    <>
      <filter id={id("shadow")} x="-10%" y="-10%" width="120%" height="150%">
        <feDropShadow dx={0} dy={6.69} stdDeviation={3.35 / 2} floodOpacity={0.15} />
      </filter>
      {lines && <path d="M20 9h24M4 18h40M14 27h30" stroke={lines} strokeWidth={2.5} strokeLinecap="round" />}
      <g transform={`translate(${left + 7} 0)`} filter={`url(#${id("shadow")})`}>
        <rect width={56} height={35} rx={4} fill={body} />
        <path d="M1.5 33.5 21 16h14l19.5 17.5" stroke={edge} strokeWidth={1.5} />
        <path d="M1 2.2C1.7.9 2.7 0 4 0h48c1.3 0 2.3.9 3 2.2L31 20.5a5 5 0 0 1-6 0Z" fill={flap} />
        <path d="M1 2.2 25 20.5a5 5 0 0 0 6 0L55 2.2" stroke={edge} strokeWidth={1.5} />
      </g>
    </>
  ));
}

export const EnvelopeIllustrationLight = createEnvelope("EnvelopeIllustrationLight", lightEnvelope);
export const EnvelopeIllustrationDark = createEnvelope("EnvelopeIllustrationDark", darkEnvelope);
export const SentEnvelopeIllustrationLight = createEnvelope(
  "SentEnvelopeIllustrationLight",
  lightEnvelope,
  "#2091F6",
);
export const SentEnvelopeIllustrationDark = createEnvelope(
  "SentEnvelopeIllustrationDark",
  darkEnvelope,
  "#00CC74",
);

export const InfoGradientBadge = createIcon("InfoGradientBadge", { width: 14, height: 15 }, (id) => (
  <>
    <linearGradient id={id("fill")}>
      <stop stopColor="#2091F6" />
      <stop offset={1} stopColor="#21B568" />
    </linearGradient>
    <mask id={id("letter")}>
      <rect width={14} height={15} fill="white" />
      <circle cx={7} cy={4.5} r={1} fill="black" />
      <path d="M7 7v4" stroke="black" strokeWidth={1.5} strokeLinecap="round" />
    </mask>
    <circle cx={7} cy={7.5} r={7} fill={`url(#${id("fill")})`} mask={`url(#${id("letter")})`} />
  </>
));

export const SmallCloseCross = createIcon(
  "SmallCloseCross",
  { width: 8, height: 8, fill: undefined },
  <path d="M3.6 0h.8v3.6H8v.8H4.4V8h-.8V4.4H0v-.8h3.6Z" transform="rotate(45 4 4)" />,
);

export const ThreeLinesIcon = createIcon(
  "ThreeLinesIcon",
  { width: 25, height: 25 },
  <path d="M4 6.5h8.5M4 12.5h17M4 18.5h17" stroke="white" strokeWidth={2} strokeLinecap="round" />,
);

export const InfoCircleIcon = createIcon(
  "InfoCircleIcon",
  { width: 20, height: 20, fill: undefined },
  <>
    <circle cx={10} cy={10} r={10} />
    <circle cx={10} cy={5.75} r={1.25} fill="white" />
    <path d="M10 9.25v5" stroke="white" strokeWidth={2} strokeLinecap="round" />
  </>,
);

export const TabCornerPiece = createIcon(
  "TabCornerPiece",
  { width: 12, height: 12 },
  <path d="M12 0v12H0A12 12 0 0 0 12 0Z" fill="currentColor" />,
);
