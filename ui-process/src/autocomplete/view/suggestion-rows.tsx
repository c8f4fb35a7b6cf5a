import { keyframes } from "@emotion/react";
import { mdiKeyboardReturn } from "@mdi/js";
import type { ReactNode } from "react";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import type { RowContent } from "./describe-suggestion.tsx";
import { SPACING } from "./sizes.ts";

const RunMarker = createPathIcon("RunMarker", mdiKeyboardReturn);

const fade = (start: string, end: string) => ({
  maskImage: `linear-gradient(to right, transparent, black ${start}, black calc(100% - ${end}), transparent)`,
});

/** Played by the scroll position, and not at all for a text that fits. */
const fadeClippedEdges = keyframes({
  "0%": fade("0em", "1.5em"),
  "1%, 99%": fade("1.5em", "1.5em"),
  "100%": fade("1.5em", "0em"),
});

const box = `calc(1em + ${2 * SPACING}px)`;

const useStyles = defineStyles<void, "marker">()((_theme, _parameters, classes) => ({
  row: { display: "flex", alignItems: "center", height: box, borderRadius: 4 },
  option: {
    "--row-highlighted": themeColors.foregroundColorA15,
    cursor: "pointer",
    "&:hover": { background: themeColors.foregroundColorA10 },
    "&[aria-selected=true]": { background: "var(--row-highlighted)" },
    "&[aria-disabled=true]": { cursor: "default" },
    [`&:not(:hover, [aria-selected=true]) .${classes.marker}`]: { visibility: "hidden" },
  },
  icon: {
    display: "grid",
    placeItems: "center",
    flex: `0 0 ${box}`,
    "& svg": { width: "1em", height: "1em" },
  },
  marker: { opacity: 0.6 },
  text: {
    flex: "1 1 auto",
    minWidth: 0,
    marginRight: SPACING,
    whiteSpace: "nowrap",
    overflow: "auto hidden",
    scrollbarWidth: "none",
    animation: `${fadeClippedEdges} linear both`,
    animationTimeline: "scroll(self x)",
  },
  secondary: { marginLeft: "1ch", opacity: 0.6 },
  dimmed: { opacity: 0.6 },
}));

interface SuggestionOptionProps extends Omit<RowContent, "description"> {
  isActive: boolean;
  /** Counted from 1, among `count` rows of which only some are on the page. */
  position: number;
  count: number;
  onClick(): void;
}

export function SuggestionOption(props: SuggestionOptionProps) {
  const { Icon, label, secondary, executable, ignoresClicks, isActive, position, count, onClick } = props;
  const { classes, cx } = useStyles();
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the terminal keeps the focus, and its keys move through the list
    <div
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      aria-disabled={ignoresClicks}
      aria-posinset={position}
      aria-setsize={count}
      className={cx(classes.row, classes.option)}
      onClick={ignoresClicks ? undefined : onClick}
    >
      <span className={classes.icon}>{Icon && <Icon />}</span>
      <span className={classes.text} tabIndex={-1}>
        {label}
        {secondary && <span className={classes.secondary}>{secondary}</span>}
      </span>
      {executable && (
        <span className={cx(classes.icon, classes.marker)}>
          <RunMarker />
        </span>
      )}
    </div>
  );
}

interface SuggestionInfoRowProps {
  message: string;
  icon: ReactNode;
  variant?: "regular" | "secondary";
}

export function SuggestionInfoRow({ message, icon, variant = "regular" }: SuggestionInfoRowProps) {
  const { classes, cx } = useStyles();
  return (
    <div role="status" className={cx(classes.row, variant === "secondary" && classes.dimmed)}>
      <span className={classes.icon}>{icon}</span>
      <span className={classes.text}>{message}</span>
    </div>
  );
}
