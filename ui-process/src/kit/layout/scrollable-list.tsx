/*
 * Wraps a list in a scroller without a visible scrollbar and fades in a line at the top edge when
 * content lies above the visible part. The overflow hook watches the scroller and reports to
 * state, which drives the fade and is mirrored in a data attribute. The items draw the thinner
 * lines between themselves.
 */
import { type ComponentPropsWithoutRef, type ReactNode, useRef, useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { type Overflow, useOverflowDetection } from "../hooks/use-overflow-detection.ts";
import { inDark, scrollingArea } from "../shared-rules.ts";
import { Fade } from "./movements.tsx";

/**
 * The separator reaches 20 pixels past both sides, so it has to stay outside `clip`, which would
 * cut it off. A `minHeight` of 0 on every level down to the scroller lets each shrink below its
 * content; without it the list would grow instead of scrolling.
 */
const useStyles = defineStyles()({
  frame: { position: "relative", display: "flex", flexDirection: "column", width: "100%", minHeight: 0 },
  separator: {
    position: "absolute",
    top: 0,
    right: -20,
    left: -20,
    zIndex: 1,
    height: 1,
    background: "var(--card-b)",
    [inDark]: { background: "var(--card-c)" },
  },
  clip: { display: "flex", flexDirection: "column", minHeight: 0, overflow: "hidden" },
  inner: { position: "relative" },
  scroller: {
    minHeight: 0,
    paddingBottom: 10,
    ...scrollingArea,
    scrollbarWidth: "none",
    "&::-webkit-scrollbar": { display: "none" },
  },
  list: { display: "flex", flexDirection: "column", gap: 20 },
  item: { position: "relative" },
  divided: {
    "&::before": {
      content: '""',
      position: "absolute",
      top: -10,
      left: 0,
      width: "100%",
      height: 1,
      background: "var(--light-grey-a10)",
    },
    [inDark]: { "&::before": { background: "var(--dark-grey-7-a10)" } },
  },
});

interface ScrollableListProps {
  children: ReactNode;
  listProps?: ComponentPropsWithoutRef<"ul">;
}

/** A list that draws a line above itself once its beginning has scrolled away. */
export function ScrollableList({ children, listProps }: ScrollableListProps) {
  const { classes, cx } = useStyles();
  const scroller = useRef<HTMLDivElement>(null);
  const [overflow, setOverflow] = useState<Overflow>("none");
  useOverflowDetection(scroller, "vertical", (_, detected) => setOverflow(detected));

  return (
    <div className={classes.frame}>
      <Fade in={overflow === "start" || overflow === "both"}>
        <span className={classes.separator} />
      </Fade>
      <div className={classes.clip}>
        <div className={cx(classes.clip, classes.inner)}>
          <div ref={scroller} className={classes.scroller} data-overflow={overflow}>
            <ul {...listProps} className={cx(classes.list, listProps?.className)}>
              {children}
            </ul>
          </div>
        </div>
      </div>
    </div>
  );
}

/**
 * The dividing line sits 10 pixels above the item, in the middle of the list's gap of 20, so the
 * two numbers have to change together. An item does not know its position: the caller marks the
 * first one, which then has no line above it.
 */
export function ScrollableListItem({
  children,
  isFirstItem,
}: {
  children: ReactNode;
  isFirstItem?: boolean;
}) {
  const { classes, cx } = useStyles();
  return <li className={cx(classes.item, !isFirstItem && classes.divided)}>{children}</li>;
}
