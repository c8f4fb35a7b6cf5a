/*
 * Frames the rows of a picker as one card: a list with an accessible name, which is not displayed
 * at all while it is empty.
 */
import type { ReactNode } from "react";
import { defineStyles, List } from "../../kit/index.ts";
import { chosenFrame } from "../../kit/shared-rules.ts";

/**
 * In a flex column the card keeps its full height instead of being squeezed.
 */
const useStyles = defineStyles()({
  list: {
    flexShrink: 0,
    margin: "0 10px 10px",
    padding: 5,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    "&:empty": { display: "none" },
    "& [aria-current=true]": chosenFrame,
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
