/*
 * Draws a strip with a title, a description and optional icon and buttons, side by side or stacked
 * depending on its own measured width. The resize hook watches the banner element through a ref
 * and sets a flag, and that flag picks both the markup and the classes. Nothing here removes the
 * banner: a click on the dismiss button only calls back, so the caller has to stop rendering it.
 */
import { type ReactNode, useRef, useState } from "react";
import { Button } from "../buttons/button.tsx";
import { IconButton } from "../buttons/icon-button.tsx";
import { defineStyles } from "../define-styles.ts";
import { useResizeEvent } from "../hooks/use-resize-event.ts";
import { DismissIcon } from "../icons/interface-icons.tsx";
import { Typography } from "../text/typography.tsx";

/** A banner that is narrower than this stacks its parts. */
const COMPACT_LAYOUT_WIDTH = 400;

interface PromotionBannerProps {
  className?: string;
  icon?: ReactNode;
  title: ReactNode;
  description: ReactNode;
  buttonProps?: { text: string; onClick: () => void };
  /**
   * The dismiss button shows whether or not this is given; `isDismissible` alone decides that.
   */
  onDismissClick?: () => void;
  isDismissible?: boolean;
}

/**
 * Naming `dismiss` as a type argument lets the banner's rule refer to the class of its child.
 * Hovering anywhere over the banner, or reaching the button by keyboard, then brings the button
 * from opacity 0 to 1.
 */
const useStyles = defineStyles<void, "dismiss">()((_theme, _parameters, classes) => ({
  banner: {
    position: "relative",
    display: "flex",
    alignItems: "center",
    gap: 12,
    padding: "12px 15px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--border-light)",
    color: "var(--text-primary)",
    [`&:hover .${classes.dismiss}, & .${classes.dismiss}:focus-visible`]: { opacity: 1 },
  },
  compact: { flexDirection: "column", alignItems: "flex-start", gap: 8, padding: 15 },
  titleRow: { display: "flex", alignItems: "center", gap: 8, paddingRight: 25 },
  icon: { display: "flex", flexShrink: 0, "& > svg": { width: "100%", height: "100%" } },
  wideIcon: { width: 20, height: 20 },
  compactIcon: { width: 16, height: 16 },
  text: { flex: 1, minWidth: 0 },
  dismiss: { opacity: 0, color: "var(--text-secondary)", transition: "opacity 0.2s" },
  inCorner: { position: "absolute", top: 17, right: 15 },
}));

/** Suggests something above the content of a page. The caller hides it. */
export function PromotionBanner({
  className,
  icon,
  title,
  description,
  buttonProps,
  onDismissClick,
  isDismissible = true,
}: PromotionBannerProps) {
  const { classes, cx } = useStyles();
  const banner = useRef<HTMLDivElement>(null);
  // The wide layout is drawn until a measurement says otherwise.
  const [isCompact, setCompact] = useState(false);
  useResizeEvent(
    banner,
    () => {
      // `offsetWidth` includes the padding, and the comparison below is strict: 399 stacks the
      // parts, 400 does not.
      const width = banner.current?.offsetWidth;
      // A hidden banner has no width; keep its layout for when it is shown again.
      if (width) setCompact(width < COMPACT_LAYOUT_WIDTH);
    },
    { mode: "throttle", wait: 100 },
  );

  const action = buttonProps && (
    <Button size="small" onClick={buttonProps.onClick}>
      {buttonProps.text}
    </Button>
  );
  // The svg fills this span, so the class on the span alone sets its size: 16 pixels when compact,
  // 20 when wide. Both layouts use the element, one inside the title row and the other directly in
  // the banner.
  const drawnIcon = icon && (
    <span className={cx(classes.icon, isCompact ? classes.compactIcon : classes.wideIcon)}>{icon}</span>
  );
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is no heading of the page
    <div ref={banner} role="banner" className={cx(classes.banner, isCompact && classes.compact, className)}>
      {isCompact ? (
        <>
          <div className={classes.titleRow}>
            {drawnIcon}
            <Typography bold>{title}</Typography>
          </div>
          <Typography color="secondary">{description}</Typography>
        </>
      ) : (
        <>
          {drawnIcon}
          <Typography className={classes.text}>
            <b>{title}</b>
            {"\u00a0"}
            {description}
          </Typography>
        </>
      )}
      {action}
      {isDismissible && (
        <IconButton
          size="tiny"
          title="Dismiss banner"
          aria-label="Dismiss banner"
          disableHover
          disableRipple
          className={cx(classes.dismiss, isCompact && classes.inCorner)}
          onClick={onDismissClick}
        >
          <DismissIcon />
        </IconButton>
      )}
    </div>
  );
}
