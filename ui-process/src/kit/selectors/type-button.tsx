/*
 * Draws a button with a title and an arrow, which is turned by half a circle while `open` is set.
 * Whether the menu is open comes from the caller; nothing here keeps or changes it.
 */
import type { ComponentPropsWithRef } from "react";
import { defineStyles } from "../define-styles.ts";
import { DownArrowIcon } from "../icons/interface-icons.tsx";
import { ellipsis, focusRing } from "../shared-rules.ts";

interface TypeButtonProps extends ComponentPropsWithRef<"button"> {
  /**
   * Becomes the visible text. It is taken out of the attributes for the button, so it sets no
   * native tooltip.
   */
  title: string;
  open?: boolean;
}

const useStyles = defineStyles()({
  button: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 5,
    width: 78,
    padding: "5px 0",
    border: "none",
    borderRadius: "var(--corner-radius-extra-small)",
    background: "transparent",
    color: "var(--host-title-color)",
    fontSize: 14,
    lineHeight: "15px",
    textTransform: "uppercase",
    "&:hover": { color: "var(--button-accent)" },
    "&:focus-visible": focusRing,
  },
  title: ellipsis,
  arrow: { flexShrink: 0, transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
});

/** The button of a menu of types. */
export function TypeButton({ title, open = false, className, ...buttonProps }: TypeButtonProps) {
  const { classes, cx } = useStyles();
  // The caller's attributes follow `type` and may replace it, while `className` is joined with the
  // button's own class.
  return (
    <button type="button" {...buttonProps} className={cx(classes.button, className)}>
      <span className={classes.title}>{title}</span>
      <DownArrowIcon className={cx(classes.arrow, open && classes.turned)} />
    </button>
  );
}
