/*
 * Draws a prompt tile as an SVG and joins it by lines to feature tiles that pop up one after
 * another. The shared styles define how a part moves and an inline delay from `after` defines
 * when, so the order of the features array is also their order of appearance.
 */
import { keyframes } from "@emotion/react";
import { mdiAccountGroup, mdiCloudSync, mdiCodeBraces, mdiFolder, mdiKeyVariant, mdiServer } from "@mdi/js";
import { useId } from "react";
import { defineStyles } from "../../kit/define-styles.ts";

/** Seconds after the screen has opened. The last element comes to rest five seconds later. */
const START = 1.5;

/**
 * Pairs run from the centre outwards, and the index sets the delay. Each x must be unique, as it
 * is the React key, and within 335 of the centre for the 50 wide tile to fit the viewBox.
 */
const features = [
  { path: mdiServer, x: -130, y: -42 },
  { path: mdiKeyVariant, x: 130, y: 42 },
  { path: mdiFolder, x: -215, y: 42 },
  { path: mdiCloudSync, x: 215, y: -42 },
  { path: mdiCodeBraces, x: -310, y: -20 },
  { path: mdiAccountGroup, x: 310, y: 20 },
];

/**
 * With a pathLength of 1, one dash covers a whole line, and moving its offset from 1 to 0 draws
 * it. The fill-box makes a tile grow from its own centre, not from the SVG's origin.
 */
const useStyles = defineStyles()({
  drawn: {
    strokeDasharray: 1,
    animation: `${keyframes({ from: { strokeDashoffset: 1 } })} 0.7s ease-out both`,
  },
  popped: {
    transformBox: "fill-box",
    transformOrigin: "center",
    animation: `${keyframes({ from: { opacity: 0, scale: "0.3" } })} 0.6s cubic-bezier(0.3, 1.5, 0.6, 1) both`,
  },
  cursor: { animation: `${keyframes({ "50%": { opacity: 0 } })} 1s step-end 4` },
});

/**
 * For the last feature, the line starts at 1.5 + 0.8 + 5 × 0.35 = 4.05s and the tile at 4.45s,
 * shortly before the line is complete at 4.75s.
 */
const after = (seconds: number) => ({ animationDelay: `${START + seconds}s` });

/** A prompt comes to life, and connects to all that the program can do. It plays once. */
export function StartUpAnimation({ className }: { className: string }) {
  const { classes } = useStyles();
  const tile = useId();
  return (
    <svg width={720} height={180} viewBox="-360 -90 720 180" fill="none" aria-hidden className={className}>
      <linearGradient id={tile} x2={1} y2={1}>
        <stop stopColor="#2091F6" />
        <stop offset={1} stopColor="#21B568" />
      </linearGradient>
      {features.map(({ x, y }, place) => (
        <path
          key={x}
          d={`M0 0H${x * 0.55}C${x * 0.8} 0 ${x * 0.7} ${y} ${x} ${y}`}
          pathLength={1}
          stroke="#2C5C96"
          strokeWidth={1.5}
          className={classes.drawn}
          style={after(0.8 + place * 0.35)}
        />
      ))}
      {features.map(({ path, x, y }, place) => (
        <g key={x} className={classes.popped} style={after(1.2 + place * 0.35)}>
          <rect x={x - 25} y={y - 25} width={50} height={50} rx={15} fill="#14234A" stroke="#2C5C96" />
          <path d={path} fill="#58ADF8" transform={`translate(${x - 12} ${y - 12})`} />
        </g>
      ))}
      <g className={classes.popped} style={after(0)}>
        <rect x={-56} y={-56} width={112} height={112} rx={32} fill={`url(#${tile})`} />
        <g stroke="white" strokeWidth={8} strokeLinecap="round" strokeLinejoin="round">
          <path d="M-27-20-7 0-27 20" />
          <path d="M5 20H28" className={classes.cursor} style={after(1)} />
        </g>
      </g>
    </svg>
  );
}
