/*
 * Draws the intro as a timed scene of CSS animations around one button. Flashes of light come
 * first, the start-up drawing fades in at 1.3s, a glow joins it at 2s, and around 5s a large cloud
 * swells while titles and button slide into place. The parts share no state: their delays alone
 * keep them in step, so changing one means checking the others.
 */
import { keyframes } from "@emotion/react";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { StartUpAnimation } from "./start-up-animation.tsx";

// Every element is styled in its final state, so under "reduce motion" the scene is complete at once.

const pulse = keyframes({
  "0%, 100%": { opacity: 0, scale: "0" },
  "50%": { opacity: 1, scale: "1" },
  "70%": { opacity: 0.7, scale: "1" },
});
const appear = keyframes({ from: { opacity: 0 }, to: { opacity: 1 } });
const vanish = keyframes({ from: { opacity: 1 }, to: { opacity: 0 } });
/**
 * Without a last keyframe the cloud settles into its own style. It peaks at 15% of 1.4s, about
 * 0.2s after its start at 4.75s, and shrinks back until 6.15s.
 */
const swell = keyframes({
  from: { opacity: 0 },
  "15%": { opacity: 1, transform: "translateY(120px) scale(1.8)" },
});
const slideDown = (distance: number) =>
  keyframes({ from: { opacity: 0, transform: `translateY(-${distance}px)` } });
const fromWhite = keyframes({ from: { backgroundColor: "white" } });

/**
 * Centres a light 90px below the top of the scene, the middle of the 180px high drawing: a height
 * of 60 gives a top of 60. The margin of bigCloud lowers its centre to 180px.
 */
const glow = (width: number, height: number, colors: string) =>
  ({
    position: "absolute",
    top: 90 - height / 2,
    left: `calc(50% - ${width / 2}px)`,
    width,
    height,
    background: `radial-gradient(closest-side, ${colors}, transparent)`,
    pointerEvents: "none",
  }) as const;

/**
 * The doubled && outranks the single class that sets an animation, so reduced motion wins. In
 * featuresCloud, vanish fills only forwards: filled backwards too, its opacity of 1 would override
 * appear and show the cloud from the start.
 */
const useStyles = defineStyles()({
  scene: {
    position: "relative",
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    width: "100%",
    margin: "auto",
    textAlign: "center",
    "@media (prefers-reduced-motion: reduce)": { "&& *": { animation: "none" } },
  },
  bigCloud: {
    ...glow(1280, 699, "#2091f64d, #54d2d21a 55%"),
    marginTop: 90,
    animation: `${swell} 1.4s 4.75s cubic-bezier(0.31, 0.73, 0.79, 0.9) both`,
  },
  eclipse: { ...glow(87, 60, "white, #58adf8 45%"), opacity: 0, animation: `${pulse} 2.45s ease-in-out` },
  line: { ...glow(701, 11, "white, #58adf8 40%"), opacity: 0, animation: `${pulse} 1.55s 0.5s ease-in-out` },
  featuresCloud: {
    ...glow(964, 365, "#54d2d233, #2091f61f 55%"),
    opacity: 0,
    animation: `${appear} 1s 2s ease-out forwards, ${vanish} 0.7s 4.8s ease-in-out forwards`,
  },
  animation: { position: "relative", maxWidth: "100%", animation: `${appear} 0.7s 1.3s ease-in-out both` },
  titles: {
    position: "relative",
    margin: "30px 20px 40px",
    fontSize: 24,
    fontWeight: 450,
    lineHeight: 1.3,
    animation: `${slideDown(60)} 0.95s 5.3s ease-out both`,
    "& > span": {
      display: "block",
      background: "var(--gray-gradient-fill)",
      backgroundClip: "text",
      color: "transparent",
    },
  },
  name: { fontSize: 48, fontWeight: 700 },
  button: {
    width: 178,
    animation: `${slideDown(20)} 0.9s 5.3s ease-out both, ${fromWhite} 0.9s 5.3s ease-out backwards`,
  },
});

/** The first thing that a newcomer sees. The button has the focus from the start, for those who will not wait. */
export function IntroScreen({ onClick }: { onClick(): void }) {
  const { classes } = useStyles();
  // The glows placed last can lie over the content, which is why glow turns pointer events off:
  // clicks pass through to the button.
  return (
    <div className={classes.scene}>
      <div className={classes.bigCloud} />
      <StartUpAnimation className={classes.animation} />
      <h1 className={classes.titles}>
        <span className={classes.name}>Modern SSH client</span>
        <span>built for collaboration and productivity</span>
      </h1>
      <Button color="accent" autoFocus className={classes.button} onClick={() => onClick()}>
        Get Started
      </Button>
      <div className={classes.featuresCloud} />
      <div className={classes.eclipse} />
      <div className={classes.line} />
    </div>
  );
}
