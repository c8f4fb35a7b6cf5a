import { keyframes } from "@emotion/react";
import type { ReactNode } from "react";
import { defineStyles } from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";
import { PROGRESS_ROW_HEIGHT } from "./progress-list-item.tsx";

const unfold = keyframes({ from: { maxHeight: 0, overflow: "hidden" } });

const useStyles = defineStyles()({
  list: {
    flexShrink: 0,
    // Half a row shows that there are more.
    maxHeight: PROGRESS_ROW_HEIGHT * 3.5,
    margin: 0,
    padding: 0,
    ...scrollingArea,
    // The delay keeps a copy that is over at once from shaking the tables above.
    animation: `${unfold} 200ms 200ms backwards`,
  },
});

/** Holds `ProgressListItem`s. Render it only while there are any. */
export function ProgressList({ label, children }: { label: string; children: ReactNode }) {
  return (
    <ul aria-label={label} className={useStyles().classes.list}>
      {children}
    </ul>
  );
}
