/*
 * Draws the pictures beside the welcome steps as SVG, built from the scene data instead of image
 * files. All scenes are laid out in one panel and only the current one is faded in, so a change of
 * name makes one picture fade into another. Each picture puts its sign at the origin and its
 * labels at fixed offsets, which are looked up by the number of labels.
 */
import { useId } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { FullSizeFade } from "../../kit/layout/movements.tsx";
import type { ScreenImage } from "../machine/welcome-context.ts";
import { type Scene, scenes } from "./scenes.ts";

/**
 * The panel may shrink below its width beside the card and is hidden in windows up to 950 wide.
 * The label's height equals that of the foreignObject around it, and its auto margins centre it
 * there.
 */
const useStyles = defineStyles()({
  panel: {
    position: "relative",
    width: 540,
    minWidth: 0,
    height: 600,
    maxHeight: "100%",
    "@media (max-width: 950px)": { display: "none" },
  },
  label: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    width: "fit-content",
    height: 46,
    margin: "auto",
    padding: "0 16px 0 14px",
    borderRadius: 14,
    background: "#14234A",
    boxShadow: "inset 0 0 0 1px var(--white-a15)",
    color: "var(--light-grey-5)",
    fontSize: 15,
    fontWeight: 500,
  },
});

/** The picture beside the steps; one fades into the next. */
export function WelcomeFlowImages({ currentImage }: { currentImage: ScreenImage }) {
  return (
    <div className={useStyles().classes.panel}>
      {Object.entries(scenes).map(([name, scene]) => (
        <FullSizeFade key={name} in={name === currentImage}>
          <ScenePicture {...scene} />
        </FullSizeFade>
      ))}
    </div>
  );
}

/** The positions of a scene's labels around its middle, by how many there are. */
const places: Record<number, [x: number, y: number][]> = {
  2: [
    [-125, -140],
    [125, 145],
  ],
  3: [
    [-130, -135],
    [150, -125],
    [-10, 180],
  ],
  4: [
    [-120, -165],
    [155, -105],
    [-155, 110],
    [115, 170],
  ],
  5: [
    [-95, -195],
    [160, -125],
    [-175, -30],
    [165, 105],
    [-80, 180],
  ],
};

/** A large sign in rings of light, tied to small labelled ones around it. */
function ScenePicture({ sign, labels, isLit = true }: Scene) {
  const { classes } = useStyles();
  // Several pictures can be in the page at once. With equal gradient ids, a reference could
  // resolve to the gradient of another picture and take its colours.
  const id = useId();
  const [from, to] = isLit ? ["#2091F6", "#21B568"] : ["#4D6EA9", "#25365C"];
  // The count picks the table and the index the place in it: the second of three labels sits at
  // 150, -125, to the upper right. A count without a table throws here, despite the assertions.
  const placed = labels.map(([path, text], index) => {
    const [x, y] = places[labels.length]![index]!;
    return { path, text, x, y };
  });
  // The view box runs from -270 to 270 and from -300 to 300, so 0, 0 is the middle. The sign, 24
  // wide and scaled by 3, is 72 wide, hence the shift by -36. Rings fade outwards, from an opacity
  // of about 0.12 at radius 120 to 0.056 at 250. The dotted lines start in the middle and are
  // drawn before the tile, which covers their inner ends. Each label box is 240 by 46 and is
  // shifted by half of that, so its centre meets the end of its line.
  return (
    <svg viewBox="-270 -300 540 600" width="100%" height="100%" fill="none" aria-hidden>
      <radialGradient id={`${id}glow`}>
        <stop stopColor={from} stopOpacity={0.35} />
        <stop offset={1} stopColor={from} stopOpacity={0} />
      </radialGradient>
      <linearGradient id={`${id}tile`} x2={1} y2={1}>
        <stop stopColor={from} />
        <stop offset={1} stopColor={to} />
      </linearGradient>
      <circle r={268} fill={`url(#${id}glow)`} />
      {[120, 185, 250].map((radius) => (
        <circle key={radius} r={radius} stroke="white" strokeOpacity={14 / radius} />
      ))}
      {placed.map(({ text, x, y }) => (
        <path
          key={text}
          d={`M0 0L${x} ${y}`}
          stroke={from}
          strokeOpacity={0.7}
          strokeDasharray="2 6"
          strokeLinecap="round"
          strokeWidth={2}
        />
      ))}
      <rect
        x={-80}
        y={-80}
        width={160}
        height={160}
        rx={48}
        fill="#0F2140"
        stroke="white"
        strokeOpacity={0.12}
      />
      <rect x={-66} y={-66} width={132} height={132} rx={36} fill={`url(#${id}tile)`} />
      <path d={sign} fill="white" transform="translate(-36 -36) scale(3)" />
      {placed.map(({ path, text, x, y }) => (
        // As HTML, a label is as wide as its text.
        <foreignObject key={text} x={x - 120} y={y - 23} width={240} height={46}>
          <div className={classes.label}>
            <svg width={22} height={22} viewBox="0 0 24 24" aria-hidden>
              <path d={path} fill={isLit ? "#58ADF8" : "#8D91A5"} />
            </svg>
            {text}
          </div>
        </foreignObject>
      ))}
    </svg>
  );
}
