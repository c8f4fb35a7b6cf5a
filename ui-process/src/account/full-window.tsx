import type { CSSProperties, ReactNode } from "react";
import { defineStyles } from "../kit/define-styles.ts";

const useStyles = defineStyles()({
  screen: {
    position: "absolute",
    inset: 0,
    display: "flex",
    flexDirection: "column",
    padding: 20,
    overflowY: "auto",
    animation: "kit-fade-in 0.3s",
    background: "var(--card-a)",
  },
});

/** The page of a dialog that covers the whole window. */
export function FullWindow({
  label,
  ...props
}: {
  label: string;
  style?: CSSProperties;
  children: ReactNode;
}) {
  return (
    <div role="dialog" aria-modal aria-label={label} className={useStyles().classes.screen} {...props} />
  );
}
