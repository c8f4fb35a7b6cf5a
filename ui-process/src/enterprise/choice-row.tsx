/*
 * Draws a full-width button with a title, an optional icon and subtitle, and at its end either an
 * arrow or a spinner. Its own props are taken out and the rest go to the MUI button, so clicking
 * and disabling stay in the caller's hands.
 */
import ButtonBase, { type ButtonBaseProps } from "@mui/material/ButtonBase";
import type { ReactNode } from "react";
import { CircularProgress, defineStyles } from "../kit/index.ts";
import { ellipsis, innerFocusRing } from "../kit/shared-rules.ts";
import { ArrowRightIcon } from "../team/team-icons.ts";

interface ChoiceRowProps extends Pick<ButtonBaseProps, "disabled" | "onClick"> {
  icon?: ReactNode;
  title: string;
  subtitle?: string;
  /**
   * Swaps the arrow for a spinner and sets aria-busy, but does not block clicks. Pass disabled as
   * well to prevent a second choice.
   */
  isLoading?: boolean;
}

/**
 * The disabled colour skips busy rows, so the chosen row keeps its normal text colour while the
 * other disabled ones fade. The zero minWidth lets the text shrink below its content's width, so
 * that long titles are cut instead of widening the row.
 */
const useStyles = defineStyles()({
  row: {
    flexShrink: 0,
    gap: 12,
    width: "100%",
    minHeight: 44,
    padding: "8px 15px",
    borderRadius: "var(--corner-radius-medium)",
    boxShadow: "inset 0 0 0 1px var(--border-basic)",
    color: "var(--text-primary)",
    cursor: "default",
    font: "inherit",
    textAlign: "left",
    "& > svg": { flexShrink: 0, color: "var(--text-secondary)" },
    "&:hover, &:focus": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": innerFocusRing,
    "&:disabled:not([aria-busy=true])": { color: "var(--text-secondary)" },
  },
  text: { flex: 1, minWidth: 0, lineHeight: 1.5, "& > *": { display: "block", ...ellipsis } },
  title: { fontSize: 14, fontWeight: 500 },
  subtitle: { color: "var(--text-secondary)", fontSize: 12 },
});

/** One answer of a step; choosing it leads on. */
export function ChoiceRow({ icon, title, subtitle, isLoading = false, ...button }: ChoiceRowProps) {
  const { classes } = useStyles();
  return (
    <ButtonBase {...button} aria-busy={isLoading} className={classes.row}>
      {icon}
      <span className={classes.text}>
        <span className={classes.title}>{title}</span>
        {subtitle && <span className={classes.subtitle}>{subtitle}</span>}
      </span>
      {isLoading ? <CircularProgress size={14} aria-hidden /> : <ArrowRightIcon />}
    </ButtonBase>
  );
}
