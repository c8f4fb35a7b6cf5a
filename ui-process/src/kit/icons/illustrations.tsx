/*
 * Draws envelope pictures in a light and a dark variant from one template. The template takes a
 * set of three colours and, optionally, the colour of the trailing lines, which also makes the
 * picture wider.
 */
import { createIcon, type Icon } from "./create-icon.tsx";

/**
 * The body fills the rectangle, the flap fills the shape on top, and the edge strokes the folds of
 * both.
 */
interface EnvelopeColors {
  body: string;
  flap: string;
  edge: string;
}

const lightEnvelope = { body: "#E6EBED", flap: "#F7F9FA", edge: "#D5DDE0" };
const darkEnvelope = { body: "#3E4257", flap: "#5A5E73", edge: "#32364A" };

/** A closed envelope; with `lines` it flies, and they trail it on the left. */
function createEnvelope(name: string, { body, flap, edge }: EnvelopeColors, lines?: string): Icon {
  // Room for the trail. With it the picture is 70 + 51 = 121 wide and the envelope starts at 58,
  // clear of the lines, which end at x = 44; without it the envelope starts at 7. Either way 7
  // units remain on the right.
  const left = lines ? 51 : 0;
  // The filter is taller than the default 120% because the shadow falls 6.69 down and is blurred;
  // a region ending 10% below the envelope would cut it off.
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
