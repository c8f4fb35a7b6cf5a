import type { ReactNode } from "react";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import type { MatchRange } from "../suggestions/suggestion.ts";

const marked = { color: "inherit", background: themeColors.foregroundColorA20, borderRadius: 2 };

/** The ranges are in ascending order. */
export function HighlightedText({ text, ranges = [] }: { text: string; ranges?: MatchRange[] }) {
  const pieces: ReactNode[] = [];
  let offset = 0;
  for (const [start, end] of ranges) {
    pieces.push(
      text.slice(offset, start),
      <mark key={start} style={marked}>
        {text.slice(start, end + 1)}
      </mark>,
    );
    offset = end + 1;
  }
  return (
    <>
      {pieces}
      {text.slice(offset)}
    </>
  );
}
