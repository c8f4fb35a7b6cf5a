/*
 * Two hooks that style an element's scroll bar through CSS variables: one colours it, the other
 * hides it at rest. Each returns class names that the caller must put on the same element as the
 * ref, since the variables are set there and read by the rules of those classes.
 */
import { type RefObject, useEffect, useLayoutEffect } from "react";
import type { TerminalColors } from "../colors/terminal-theme-colors.tsx";
import { defineStyles } from "../define-styles.ts";

const AUTOHIDE_MS = 700;

const useStyles = defineStyles()({
  // The class is doubled to override the window's own scroll bar rule, which has the specificity of one class.
  scrollWrapper: {
    "&&::-webkit-scrollbar-thumb": {
      visibility: "visible",
      backgroundColor: "var(--scrollbar-color, var(--scrollbar-thumb-color))",
    },
    "&&::-webkit-scrollbar-thumb:hover": {
      backgroundColor: "var(--scrollbar-color-hover, var(--scrollbar-thumb-color))",
    },
  },
  outsideScrollbar: {
    marginRight: "calc(-1 * var(--scrollbar-width))",
    paddingRight: "var(--scrollbar-width)",
  },
  autohide: {
    "&&::-webkit-scrollbar-thumb": { visibility: "var(--scrollbar-visibility)" as "hidden" },
  },
});

interface ColoredScrollbar {
  colorScheme?: Pick<TerminalColors, "foregroundColor">;
  /**
   * The negative margin and the equal padding cancel out for the content, while the box grows by
   * the width of the bar.
   */
  scrollbarOutsideOfBorderBox?: boolean;
}

/** Gives a scroll bar the colours of a terminal. */
export function useColoredScrollbar(
  elementRef: RefObject<HTMLElement | null>,
  { colorScheme, scrollbarOutsideOfBorderBox }: ColoredScrollbar,
) {
  const { classes, cx } = useStyles();
  const color = colorScheme?.foregroundColor;

  // Runs before the browser paints, so the bar does not flash in the window's colour first.
  useLayoutEffect(() => {
    const style = elementRef.current?.style;
    if (!style) return;
    if (color) {
      // At rest the thumb has the text colour at 15 percent strength, and under the pointer the
      // full colour.
      style.setProperty("--scrollbar-color", `color-mix(in srgb, ${color} 15%, transparent)`);
      style.setProperty("--scrollbar-color-hover", color);
    } else {
      // Once removed, the variables let the rules fall back to the window's own thumb colour.
      style.removeProperty("--scrollbar-color");
      style.removeProperty("--scrollbar-color-hover");
    }
  }, [elementRef, color]);

  return {
    className: cx(classes.scrollWrapper, scrollbarOutsideOfBorderBox && classes.outsideScrollbar),
    outsideScrollbar: classes.outsideScrollbar,
  };
}

/** Shows a scroll bar only while its element scrolls, and shortly after. */
export function useAutohideScrollbar(elementRef: RefObject<HTMLElement | null>): string {
  const { classes } = useStyles();

  useEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const show = (visibility: "visible" | "hidden") =>
      element.style.setProperty("--scrollbar-visibility", visibility);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const onScroll = () => {
      show("visible");
      clearTimeout(timer);
      // Each scroll event restarts the wait: after events at 0 and 500 ms the bar hides at 1200.
      // The last argument is handed to show.
      timer = setTimeout(show, AUTOHIDE_MS, "hidden");
    };

    // The autohide rule has no fallback value, so the variable must be set before the first
    // scroll.
    show("hidden");
    element.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      clearTimeout(timer);
      element.removeEventListener("scroll", onScroll);
    };
  }, [elementRef]);

  return classes.autohide;
}
