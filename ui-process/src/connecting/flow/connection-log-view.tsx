/*
 * Draws log lines in a scrolling box and fades its lower edge while more than a small margin of
 * text is hidden below. One measuring function compares the scroll position with the content
 * height and sets the flag for the fade; it runs on scrolling, for new lines and when the box
 * changes size. An optional footer scrolls along after the lines.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { redirectTo } from "#shared/state/navigation.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Divider } from "../../kit/layout/small-frames.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { useIsCompactFlow } from "./compact.ts";

/**
 * The fade lies over the text, so pointerEvents lets clicks and selections through to the lines
 * beneath it.
 */
const useStyles = defineStyles()({
  frame: {
    position: "relative",
    display: "flex",
    minHeight: 0,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--cf-list-item-background)",
  },
  scroller: { flex: 1, minHeight: 0, padding: 15, overflowY: "auto", userSelect: "text" },
  line: { marginBottom: 6, overflowWrap: "anywhere", whiteSpace: "pre-wrap" },
  fade: {
    position: "absolute",
    right: 0,
    bottom: 0,
    left: 0,
    height: 40,
    borderRadius: "inherit",
    background: "linear-gradient(transparent, var(--cf-list-item-background))",
    opacity: 0,
    pointerEvents: "none",
    transition: "opacity 0.2s",
  },
  shown: { opacity: 1 },
});

interface ConnectionLogViewProps {
  /**
   * Pass a new array for new lines: the effect that measures compares by identity and would miss a
   * push into the old one.
   */
  logs: readonly string[];
  showDocumentationFooter?: boolean;
  className?: string;
}

/** What was said while connecting, the last of it in view. */
export function ConnectionLogView({
  logs,
  showDocumentationFooter = false,
  className,
}: ConnectionLogViewProps) {
  const { classes, cx } = useStyles();
  const isCompact = useIsCompactFlow();
  const scroller = useRef<HTMLDivElement>(null);
  const [hasMore, setMore] = useState(false);
  const margin = isCompact ? 30 : 20;
  const measure = useCallback(() => {
    const { scrollHeight, scrollTop, clientHeight } = scroller.current!;
    // With a content height of 500, 200 of it visible and scrollTop at 275, 25 remain below: the
    // fade shows at the usual margin of 20, but not at the compact one of 30.
    setMore(scrollHeight - scrollTop - clientHeight > margin);
  }, [margin]);

  useLayoutEffect(() => {
    scroller.current!.scrollTop = scroller.current!.scrollHeight;
  }, [isCompact]);
  // Has to stand after the effect that scrolls: effects run in the order of their declaration, and
  // this one reads the resulting position.
  useLayoutEffect(measure, [measure, logs]);
  useEffect(() => {
    // A new width wraps the lines differently without any scroll event, so the box itself is
    // watched too.
    const observer = new ResizeObserver(measure);
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [measure]);

  return (
    <div className={cx(classes.frame, className)}>
      <div ref={scroller} className={classes.scroller} onScroll={measure} role="log">
        {logs.map((line, index) => (
          <Typography key={index} variant="body2" color="primary" className={classes.line}>
            {line}
          </Typography>
        ))}
        {showDocumentationFooter && <DocumentationFooter />}
      </div>
      <span className={cx(classes.fade, hasMore && classes.shown)} />
    </div>
  );
}

function DocumentationFooter() {
  const dispatch = useDispatch();
  return (
    <>
      <Divider />
      <Typography variant="body2" color="secondary">
        See the{" "}
        <InlineButton
          color="accent"
          underline
          onClick={() => dispatch(redirectTo("ConnectionTroubleshooting"))}
        >
          Documentation
        </InlineButton>{" "}
        to learn more about common connection issues.
      </Typography>
    </>
  );
}
