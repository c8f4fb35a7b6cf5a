import type { ReactNode } from "react";
import { defineStyles } from "../../kit/index.ts";

const useStyles = defineStyles()({
  actions: { display: "flex", flexDirection: "column", flexShrink: 0, gap: 8, padding: "10px 10px 15px" },
});

/** The buttons at the bottom of the edit panel, one below the other. */
export function PanelActions({ children }: { children: ReactNode }) {
  return <div className={useStyles().classes.actions}>{children}</div>;
}
