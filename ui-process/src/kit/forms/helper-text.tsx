/*
 * Draws the small line of text under a field, coloured by its status. The error and warning
 * messages only fix that status, while the form hints go through `LineWithIcon`, which puts an
 * icon before the text and leaves its colour alone. Each variant ends in the same `HelperText`
 * span, so a change to its size or spacing reaches them all.
 */
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { InfoIcon, WarningDotIcon, WarningIcon } from "../icons/interface-icons.tsx";

/**
 * Except for "default", each name must also be a key of the styles below, because `HelperText`
 * looks the class up by it.
 */
type HelperStatus = "default" | "error" | "warning" | "success";

const useStyles = defineStyles()({
  line: { display: "block", marginTop: 5, color: "var(--text-secondary)", fontSize: 12, lineHeight: "16px" },
  withoutMargin: { marginTop: 0 },
  error: { color: "var(--text-error)" },
  warning: { color: "var(--text-warning)" },
  success: { color: "var(--universal-positive)" },
  withIcon: {
    display: "flex",
    alignItems: "flex-start",
    gap: 6,
    "& > svg": { flexShrink: 0, width: 12, height: 12, marginTop: 2 },
  },
  content: { minWidth: 0 },
  warningIcon: { color: "var(--universal-warning)" },
});

interface HelperTextProps {
  status?: HelperStatus;
  /** For callers that set their own distance to the field. */
  disableMargin?: boolean;
  className?: string;
  children: ReactNode;
}

/** The line under a field. */
export function HelperText({ status = "default", disableMargin, className, children }: HelperTextProps) {
  const { classes, cx } = useStyles();
  // A span shown as a block, because the line can end up inside a paragraph, where HTML allows no
  // div.
  return (
    <span
      className={cx(
        classes.line,
        disableMargin && classes.withoutMargin,
        status !== "default" && classes[status],
        className,
      )}
    >
      {children}
    </span>
  );
}

/**
 * Leaves out the status, so that callers of the variants cannot contradict the one that each
 * variant sets.
 */
type LineProps = Omit<HelperTextProps, "status">;

export function ErrorMessage(props: LineProps) {
  return <HelperText {...props} status="error" />;
}

export function WarningMessage(props: LineProps) {
  return <HelperText {...props} status="warning" />;
}

/**
 * The text gets its own element beside the icon, so that its second line starts under the first
 * and not under the icon.
 */
function LineWithIcon({ icon, className, children, ...props }: LineProps & { icon: ReactNode }) {
  const { classes, cx } = useStyles();
  return (
    <HelperText {...props} className={cx(classes.withIcon, className)}>
      {icon}
      <span className={classes.content}>{children}</span>
    </HelperText>
  );
}

/** A warning about what a form holds. */
export function FormWarning(props: LineProps) {
  const { classes } = useStyles();
  // No status is passed on, so only the icon has the warning colour.
  return <LineWithIcon {...props} icon={<WarningIcon className={classes.warningIcon} />} />;
}

interface FormTooltipProps extends LineProps {
  icon?: ReactNode;
}

/** A hint about what a form expects. */
export function FormTooltip({ icon = <FormTooltipIcon />, ...props }: FormTooltipProps) {
  // An omitted icon becomes the default one, but null stays null and draws none, since defaults
  // replace only undefined.
  return <LineWithIcon {...props} icon={icon} />;
}

/** The icon before a hint; set `isFailed` when the hint's requirement is not met. */
export function FormTooltipIcon({ isFailed }: { isFailed?: boolean }) {
  return isFailed ? <WarningDotIcon /> : <InfoIcon />;
}
