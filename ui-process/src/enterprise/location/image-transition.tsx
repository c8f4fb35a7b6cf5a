/*
 * Keeps the displayed picture 300 ms behind src: in between, the old one turns transparent and is
 * hidden from assistive technology.
 */
import { useEffect, useState } from "react";
import { defineStyles } from "../../kit/index.ts";

export const MAP_HEIGHT = 180;
/**
 * Shorter than the 400 ms of the fade, so the source changes when the old picture is nearly gone.
 */
const REPLACE_AFTER_MS = 300;

const useStyles = defineStyles()({
  place: { flexShrink: 0, height: MAP_HEIGHT },
  image: {
    display: "block",
    width: "100%",
    height: "100%",
    borderRadius: "var(--corner-radius-large)",
    objectFit: "cover",
    animation: "kit-fade-in 400ms",
    transition: "opacity 400ms",
  },
});

/** The map: the old one fades out before the new one fades in. */
export function ImageTransition({ src }: { src: string | undefined }) {
  const { classes } = useStyles();
  const [shown, setShown] = useState(src);
  useEffect(() => {
    // Without a source the old picture stays mounted but transparent; if the same source returns,
    // it is visible again at once.
    if (!src) return;
    const timer = setTimeout(setShown, REPLACE_AFTER_MS, src);
    return () => clearTimeout(timer);
  }, [src]);
  const isCurrent = shown === src;
  return (
    <div className={classes.place}>
      {shown && (
        <img
          src={shown}
          alt="map"
          aria-hidden={!isCurrent}
          className={classes.image}
          style={{ opacity: isCurrent ? 1 : 0 }}
        />
      )}
    </div>
  );
}
