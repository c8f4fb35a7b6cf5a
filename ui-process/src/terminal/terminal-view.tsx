import { useEffect, useRef } from "react";
import { themeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { premeasureWhenIdle } from "./fonts/terminal-font.ts";
import { LinkOpenHint, useLinkHoverState } from "./link-open-hint.tsx";
import type { TerminalApi } from "./terminal-api.ts";
import { type TerminalOptions, useTerminalOptions } from "./use-terminal-options.ts";

interface TerminalViewProps extends Omit<TerminalOptions, "inView"> {
  terminalApi: TerminalApi;
  onScreen: boolean;
  /** False while there is no live session behind it. */
  terminalIsActive?: boolean;
  className?: string;
}

const useStyles = defineStyles()({
  terminal: {
    position: "absolute",
    // Padding around the text, with room for the scroll bar after the last column.
    inset: "6px 4px 4px 10px",
    // Not "hidden", which can be scrolled: in a terminal that has shrunk, the emulator's text area stays where the
    // cursor was, and the browser would scroll all the text away to show it.
    overflow: "clip",
    transition: "opacity 0.2s",
    "&:has(> .vellmar-kept-size)": {
      overflow: "auto",
      scrollbarWidth: "thin",
      scrollbarColor: `${themeColors.uiColorA50} transparent`,
    },
  },
  inactive: { opacity: 0.6 },
  ordinaryPointer: { "& .xterm.xterm-cursor-pointer, & .xterm .xterm-cursor-pointer": { cursor: "text" } },
});

/** The area in which a terminal is drawn. */
export function TerminalView({
  terminalApi,
  onScreen,
  terminalIsActive = true,
  className,
  ...options
}: TerminalViewProps) {
  const { classes, cx } = useStyles();
  const container = useRef<HTMLDivElement>(null);
  useTerminalOptions(container, terminalApi, { ...options, inView: onScreen });
  useEffect(() => {
    if (onScreen) premeasureWhenIdle();
  }, [onScreen]);
  const { tooltipPosition, isDefaultCursor } = useLinkHoverState(terminalApi);
  return (
    <div
      ref={container}
      className={cx(
        classes.terminal,
        !terminalIsActive && classes.inactive,
        isDefaultCursor && classes.ordinaryPointer,
        className,
      )}
    >
      <LinkOpenHint position={tooltipPosition} colorScheme={options.colorScheme} />
    </div>
  );
}
