import type { ReactNode } from "react";
import { useReturnedFocus } from "../kit/hooks/use-returned-focus.ts";
import { ignoreHeldEnter } from "../kit/ignore-held-enter.ts";
import { defineStyles, withStyleWrapper } from "../kit/index.ts";

const useStyles = defineStyles()({
  cover: {
    position: "absolute",
    inset: 0,
    zIndex: 5,
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    background: "var(--backdrop-color)",
    "&& > *": { width: "var(--dialog-width)" },
  },
});

const Frame = withStyleWrapper(({ children }: { children: ReactNode }) => children);

/**
 * A dialog that covers only the screen or the panel that it concerns. It can appear at any time, so it must not
 * interrupt a user who works in a terminal. The owner makes the covered content inert.
 */
export function AreaDialog({ width = 460, children }: { width?: number; children: ReactNode }) {
  useReturnedFocus();
  return (
    <div
      className={useStyles().classes.cover}
      style={{ "--dialog-width": `${width}px` }}
      onKeyDownCapture={ignoreHeldEnter}
    >
      <Frame>{children}</Frame>
    </div>
  );
}
