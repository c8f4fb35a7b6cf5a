import { mdiChevronRight } from "@mdi/js";
import { type ReactNode, useState } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { Collapse } from "../../kit/layout/movements.tsx";
import { ellipsis, focusRing } from "../../kit/shared-rules.ts";

const ArrowIcon = createPathIcon("ArrowIcon", mdiChevronRight, 14);

const useStyles = defineStyles()({
  header: {
    display: "flex",
    alignItems: "center",
    gap: 6,
    width: "100%",
    padding: "6px 8px",
    border: "none",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "none",
    color: "var(--text-primary)",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    fontWeight: 700,
    lineHeight: "17px",
    textAlign: "left",
    "&:focus-visible": focusRing,
  },
  closed: { "&:hover": { background: "var(--surface-hover-basic)" } },
  label: ellipsis,
  arrow: { flexShrink: 0, transition: "rotate 0.2s" },
  turned: { rotate: "90deg" },
  content: { display: "flex", flexDirection: "column", gap: 15, padding: "12px 0 2px" },
  cropped: { overflow: "hidden" },
});

interface SectionDropdownProps {
  label: string;
  children: ReactNode;
  cropped?: boolean;
  className?: string;
}

/** Settings that few people need. */
export function SectionDropdown({ label, children, cropped, className }: SectionDropdownProps) {
  const { classes, cx } = useStyles();
  const [isOpen, setOpen] = useState(false);
  return (
    <div className={cx(cropped && classes.cropped, className)}>
      <button
        type="button"
        aria-expanded={isOpen}
        className={cx(classes.header, !isOpen && classes.closed)}
        onClick={() => setOpen(!isOpen)}
      >
        <ArrowIcon className={cx(classes.arrow, isOpen && classes.turned)} />
        <span className={classes.label}>{label}</span>
      </button>
      <Collapse in={isOpen}>
        <div className={classes.content}>{children}</div>
      </Collapse>
    </div>
  );
}
