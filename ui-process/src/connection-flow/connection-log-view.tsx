/*
 * Shows log lines in a scrolling box, with a fade at the lower edge while more text lies below.
 * One function measures the distance to the end and sets a single flag; it runs after scrolling,
 * after a resize and after new logs arrive. Each line is drawn separately, with its leading
 * severity mark replaced by an icon.
 */
import { mdiAccount, mdiCog } from "@mdi/js";
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { LOG_SEVERITY_MARKS } from "#shared/connecting/connection-logger.ts";
import { redirectToConnectionTroubleshootingPage } from "../base/desktop/external-links.ts";
import { InlineButton } from "../kit/buttons/inline-button.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { createPathIcon } from "../kit/icons/create-icon.tsx";
import { DismissIcon, WarningIcon } from "../kit/icons/interface-icons.tsx";
import { Divider } from "../kit/layout/small-frames.tsx";
import { Typography } from "../kit/text/typography.tsx";
import { useIsCompactFlow } from "./compact.ts";

const UserIcon = createPathIcon("UserIcon", mdiAccount);
const WorkIcon = createPathIcon("WorkIcon", mdiCog);

const useStyles = defineStyles()({
  frame: {
    position: "relative",
    display: "flex",
    minHeight: 0,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--cf-list-item-background)",
  },
  scroller: { flex: 1, minHeight: 0, padding: 15, overflowY: "auto", userSelect: "text" },
  line: { display: "flex", gap: 8, marginBottom: 6 },
  mark: { flexShrink: 0, width: 14, height: 14, marginTop: 1 },
  text: { minWidth: 0, overflowWrap: "anywhere", whiteSpace: "pre-wrap" },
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
   * Changes are noticed by reference: a line pushed into the same array would not cause a new
   * measurement.
   */
  logs: readonly string[];
  showDocumentationFooter?: boolean;
  className?: string;
}

/** The connection log, scrolled to its end. */
export function ConnectionLogView({
  logs,
  showDocumentationFooter = false,
  className,
}: ConnectionLogViewProps) {
  const { classes, cx } = useStyles();
  const isCompact = useIsCompactFlow();
  const scroller = useRef<HTMLDivElement>(null);
  const [hasMore, setMore] = useState(false);
  // The distance in pixels from the end that still counts as being at the end.
  const margin = isCompact ? 30 : 20;
  // With a scroll height of 500, a client height of 200 and a scroll top of 270, 30 pixels remain.
  // That shows the fade at a margin of 20, but not at the compact margin of 30, since the
  // comparison is strict.
  const measure = useCallback(() => {
    // The ref is set here because this runs from effects and events, after the element has
    // mounted.
    const { scrollHeight, scrollTop, clientHeight } = scroller.current!;
    setMore(scrollHeight - scrollTop - clientHeight > margin);
  }, [margin]);

  // Jumps to the end on mount and when the compact layout changes, but not for new lines, so a
  // reader who has scrolled up keeps their place. It stands before the measuring effect because
  // effects run in order and the measurement needs the new position.
  useLayoutEffect(() => {
    scroller.current!.scrollTop = scroller.current!.scrollHeight;
  }, [isCompact]);
  useLayoutEffect(measure, [measure, logs]);
  // A change in the size of the box need not fire a scroll event, so it is observed separately.
  // Growth of the content inside does not resize the box; the effect on the logs covers that.
  useEffect(() => {
    const observer = new ResizeObserver(measure);
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [measure]);

  return (
    <div className={cx(classes.frame, className)}>
      <div ref={scroller} className={classes.scroller} onScroll={measure} role="log">
        {logs.map((line, index) => (
          <LogLine key={index} line={line} />
        ))}
        {showDocumentationFooter && <DocumentationFooter />}
      </div>
      <span className={cx(classes.fade, hasMore && classes.shown)} />
    </div>
  );
}

/** We draw the lines' severity marks as icons, because not every system has emoji fonts. */
const marks = [
  { mark: LOG_SEVERITY_MARKS.error, Icon: DismissIcon, color: "var(--universal-danger)" },
  { mark: LOG_SEVERITY_MARKS.warning, Icon: WarningIcon, color: "var(--universal-warning)" },
  { mark: LOG_SEVERITY_MARKS.user, Icon: UserIcon, color: "var(--button-accent)" },
  { mark: LOG_SEVERITY_MARKS.debug, Icon: WorkIcon, color: "var(--text-secondary)" },
];

function LogLine({ line }: { line: string }) {
  const { classes } = useStyles();
  // The first mark that the line starts with wins. A line without a mark is shown whole and
  // without an icon. The cut uses the mark's length in UTF-16 units, the same units that slice
  // counts, so an emoji of two units is removed completely.
  const kind = marks.find(({ mark }) => line.startsWith(mark));
  return (
    <Typography variant="body2" color="primary" className={classes.line}>
      {kind && <kind.Icon className={classes.mark} style={{ color: kind.color }} />}
      <span className={classes.text}>{kind ? line.slice(kind.mark.length).trimStart() : line}</span>
    </Typography>
  );
}

function DocumentationFooter() {
  return (
    <>
      <Divider />
      <Typography variant="body2" color="secondary">
        See the{" "}
        <InlineButton color="accent" underline onClick={redirectToConnectionTroubleshootingPage}>
          Documentation
        </InlineButton>{" "}
        to learn more about common connection issues.
      </Typography>
    </>
  );
}
