import type { ReactNode } from "react";
import { defineStyles, List } from "../../kit/index.ts";

const useStyles = defineStyles()({
  list: {
    flexShrink: 0,
    margin: "0 10px 10px",
    padding: 5,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    "&:empty": { display: "none" },
    "& [aria-current=true]": { boxShadow: "inset 0 0 0 2px var(--border-accent)" },
  },
});

/** The card that holds the rows of a picker. */
export function PickerList({ label, children }: { label: string; children: ReactNode }) {
  return (
    <List aria-label={label} className={useStyles().classes.list}>
      {children}
    </List>
  );
}
