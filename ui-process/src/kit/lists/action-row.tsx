import type { ComponentPropsWithoutRef, ReactNode } from "react";
import { Button, type ButtonProps } from "../buttons/button.tsx";
import { defineStyles } from "../define-styles.ts";
import { ellipsis } from "../shared-rules.ts";

interface ActionRowProps extends ComponentPropsWithoutRef<"div"> {
  /** `RowButton`s, which take room only while the row is pointed at, has the focus or is expanded. */
  actions?: ReactNode;
  /** Shown in full below the row's first line, with the actions under it. */
  expandedText?: string;
}

const useStyles = defineStyles<void, "actions">()((_theme, _parameters, classes) => ({
  row: {
    display: "flex",
    alignItems: "center",
    minHeight: 40,
    padding: 10,
    borderRadius: "var(--corner-radius-medium)",
    color: "var(--text-primary)",
    boxSizing: "border-box",
    userSelect: "none",
    "&:hover, &:focus-within": {
      background: "var(--surface-hover-basic)",
      [`& .${classes.actions}`]: { width: "auto", marginLeft: 10, overflow: "visible" },
    },
  },
  expanded: {
    flexDirection: "column",
    alignItems: "stretch",
    gap: 10,
    background: "var(--surface-hover-basic)",
    [`& .${classes.actions}`]: { width: "auto", overflow: "visible" },
  },
  title: { display: "flex", flex: 1, alignItems: "center", gap: 10, minWidth: 0 },
  actions: {
    display: "flex",
    flexShrink: 0,
    justifyContent: "flex-end",
    gap: 5,
    width: 0,
    overflow: "hidden",
  },
  code: { fontFamily: "monospace", fontSize: 12, lineHeight: "18px" },
  oneLine: { display: "block", flex: 1, minWidth: 0, ...ellipsis },
  wrapped: { maxHeight: 300, overflowY: "auto", overflowWrap: "anywhere", whiteSpace: "pre-wrap" },
}));

/** A row of a narrow list with small buttons at its end. */
export function ActionRow({ actions, expandedText, className, children, ...rowProps }: ActionRowProps) {
  const { classes, cx } = useStyles();
  const isExpanded = expandedText !== undefined;
  return (
    <div {...rowProps} className={cx(classes.row, isExpanded && classes.expanded, className)}>
      {children && <div className={classes.title}>{children}</div>}
      {isExpanded && <code className={cx(classes.code, classes.wrapped)}>{expandedText}</code>}
      {actions && <div className={classes.actions}>{actions}</div>}
    </div>
  );
}

/** Its click does not reach the row. */
export function RowButton({ onClick, ...props }: ButtonProps) {
  return (
    <Button
      size="tiny"
      color="accent"
      {...props}
      onClick={(event) => {
        event.stopPropagation();
        onClick?.(event);
      }}
    />
  );
}

/** A script, cut to one line. */
export function CodeLine({ className, children }: { className?: string; children: string }) {
  const { classes, cx } = useStyles();
  return <code className={cx(classes.code, classes.oneLine, className)}>{children}</code>;
}
