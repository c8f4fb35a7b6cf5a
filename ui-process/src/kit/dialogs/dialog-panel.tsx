/*
 * Builds the parts of a dialog with a scrolling body: a panel that fills the window up to a given
 * size, rows for its buttons, and corner buttons for closing and going back. `DialogPanel` puts
 * `actions` after the scrolling element, so a row passed there stays in place while the content
 * moves. The corner buttons are positioned absolutely and take no room in the layout.
 */
import type { ComponentPropsWithoutRef, ReactNode } from "react";
import { CloseButton } from "../buttons/close-button.tsx";
import { IconButton } from "../buttons/icon-button.tsx";
import { cx, defineStyles } from "../define-styles.ts";
import { BackArrowIcon } from "../icons/interface-icons.tsx";
import { scrollingArea } from "../shared-rules.ts";
import { DialogElement } from "./dialog-element.tsx";

interface DialogPanelProps {
  /** The panel's largest size; in a smaller window it fills the window. */
  size: { width: number; height: number };
  /**
   * Without it the dialog is named by whichever element inside takes its id from `DialogTitleId`.
   */
  ariaLabel?: string;
  content: ReactNode;
  actions?: ReactNode;
  /**
   * Goes to the scrolling element around `content`. Its `className` is joined after the panel's
   * own class and wins where both set a property.
   */
  slotProps?: { content?: ComponentPropsWithoutRef<"div"> };
}

/**
 * In a window 480 pixels high, for example, the content's padding above and below falls from 40 to
 * 20, and that of `DialogPanelActions` from 20 to 10.
 */
const isLow = "@media (max-height: 500px)";

/**
 * `minHeight: 0` lets the content shrink below its natural height. Without it, long content would
 * push the actions out of the panel, which hides its overflow.
 */
const useStyles = defineStyles()({
  panel: {
    position: "relative",
    display: "flex",
    flexDirection: "column",
    width: "100vw",
    height: "100vh",
    overflow: "hidden",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    color: "var(--text-primary)",
    "@media (max-height: 460px) and (max-width: 730px)": { borderRadius: 0 },
  },
  content: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    minHeight: 0,
    padding: 40,
    ...scrollingArea,
    [isLow]: { paddingTop: 20, paddingBottom: 20 },
  },
  actions: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "space-between",
    gap: 10,
    padding: "20px 40px",
    borderTop: "1px solid var(--border-light)",
    [isLow]: { paddingTop: 10, paddingBottom: 10 },
  },
  atEnd: { justifyContent: "flex-end" },
  footer: { padding: "20px 30px" },
  side: { display: "flex", alignItems: "center", gap: 10, minWidth: 0 },
  back: { position: "absolute", top: 15, left: 15, zIndex: 1 },
  close: { position: "absolute", top: 15, right: 15, zIndex: 1 },
});

/** The body of a dialog of a fixed size. */
export function DialogPanel({ size, ariaLabel, content, actions, slotProps }: DialogPanelProps) {
  // The class asks for the whole window and the inline maximum caps it: a size of 800 by 600 in a
  // window of 1000 by 500 gives a panel of 800 by 500.
  const { classes } = useStyles();
  return (
    <DialogElement
      aria-label={ariaLabel}
      className={classes.panel}
      style={{ maxWidth: size.width, maxHeight: size.height }}
    >
      <div {...slotProps?.content} className={cx(classes.content, slotProps?.content?.className)}>
        {content}
      </div>
      {actions}
    </DialogElement>
  );
}

export function DialogPanelActions({ start, end }: { start?: ReactNode; end?: ReactNode }) {
  // `space-between` puts a lone child at the start, so without `start` the row is aligned to its
  // end instead.
  const { classes } = useStyles();
  return (
    <div className={cx(classes.actions, !start && classes.atEnd)}>
      {start}
      {end}
    </div>
  );
}

interface DialogFooterProps {
  left?: ReactNode;
  right?: ReactNode;
  className?: string;
}

export function DialogFooter({ left, right, className }: DialogFooterProps) {
  // Both sides are rendered even when empty, which keeps `right` at the right edge when there is
  // no `left`.
  const { classes } = useStyles();
  return (
    <div className={cx(classes.actions, classes.footer, className)}>
      <div className={classes.side}>{left}</div>
      <div className={classes.side}>{right}</div>
    </div>
  );
}

interface CloseAndBackDialogSectionProps {
  onClose: () => void;
  onBack?: () => void;
  /**
   * Decides alone whether the back button appears. If `onBack` is missing, a click on it does
   * nothing.
   */
  useBackButton?: boolean;
  className?: string;
}

/** The buttons in the upper corners of a wizard. */
export function CloseAndBackDialogSection({
  onClose,
  onBack,
  useBackButton,
  className,
}: CloseAndBackDialogSectionProps) {
  const { classes } = useStyles();
  return (
    <div className={className}>
      {useBackButton && (
        <IconButton size="medium" aria-label="Back" className={classes.back} onClick={() => onBack?.()}>
          <BackArrowIcon />
        </IconButton>
      )}
      <CloseButton className={classes.close} onClick={() => onClose()} />
    </div>
  );
}
