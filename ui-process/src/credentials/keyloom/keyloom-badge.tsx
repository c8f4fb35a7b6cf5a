/*
 * Shows a short text as a small rounded label on the Keyloom gradient, for marks such as "Set up"
 * and "Default".
 */
import { defineStyles } from "../../kit/index.ts";

const useStyles = defineStyles()({
  badge: {
    padding: "0 6px",
    borderRadius: "var(--corner-radius-small)",
    background: "var(--keyloom-gradient)",
    color: "var(--white)",
    fontSize: 11,
    lineHeight: "16px",
  },
});

export function KeyloomBadge({ children }: { children: string }) {
  return <span className={useStyles().classes.badge}>{children}</span>;
}
