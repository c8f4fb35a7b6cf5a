import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { themeColors, useThemeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { toFontStack } from "../../terminal/fonts/terminal-font.ts";
import type { SuggestionMatch } from "../suggestions/suggestion.ts";
import type { Side } from "./cursor-floating-container.tsx";
import { AiIcon, describeSuggestion } from "./describe-suggestion.tsx";
import { getPopupSizes, LINE_HEIGHT, SPACING } from "./sizes.ts";
import { SuggestionList } from "./suggestion-list.tsx";
import { SuggestionInfoRow } from "./suggestion-rows.tsx";

interface AutocompletePopupViewProps {
  side: Side;
  colorScheme: ColorSchemeRecord;
  fontFamily: string;
  fontSize: number;
  options: SuggestionMatch[];
  /** Shown while a command is being generated. */
  info: string | undefined;
  activeIndex: number;
  isFetchingPaths: boolean;
  isSettingUpShellIntegration: boolean;
  onOptionClick(index: number): void;
}

const useStyles = defineStyles()({
  room: { display: "flex", lineHeight: LINE_HEIGHT, maxWidth: "90vw" },
  popup: {
    display: "flex",
    flexDirection: "inherit",
    borderRadius: 6,
    color: themeColors.foregroundColor,
    background: `color-mix(in srgb, color-mix(in srgb, ${themeColors.foregroundColor} 7%, ${themeColors.backgroundColor}) 92%, transparent)`,
    backdropFilter: "blur(4px)",
    boxShadow: `0 0 0 1px ${themeColors.foregroundColorA15}, 0 4px 12px rgb(0 0 0 / 20%)`,
    pointerEvents: "auto",
    userSelect: "none",
  },
  rows: { padding: SPACING },
  separator: { flex: "0 0 1px", background: themeColors.foregroundColorA15 },
  description: {
    boxSizing: "border-box",
    // It wraps at the width that the rows give the popup.
    contain: "inline-size",
    padding: `${SPACING}px ${2 * SPACING}px`,
    fontStyle: "italic",
    whiteSpace: "pre-wrap",
    overflowWrap: "anywhere",
    overflowY: "auto",
    scrollbarWidth: "none",
    "& dl, & dd": { margin: 0 },
    "& dt, & dd": { display: "inline" },
    "& dt": { opacity: 0.6 },
    "& dd + dt::before": { content: '"\\A"' },
  },
});

export function AutocompletePopupView(props: AutocompletePopupViewProps) {
  const { side, colorScheme, fontFamily, fontSize, options, info, activeIndex, onOptionClick } = props;
  const { classes, cx } = useStyles();
  const { terminalColors } = useThemeColors(colorScheme);
  const sizes = getPopupSizes(fontSize);
  const active = options[activeIndex];
  const description = active && describeSuggestion(active).description;
  const waitsFor = props.isSettingUpShellIntegration
    ? "Enabling autocomplete..."
    : props.isFetchingPaths && "loading";
  // These two are sentences, which must be read whole.
  const fitsContent = ["activate", "error"].includes(options[0]?.item.meta?.name ?? "");
  return (
    <div
      className={cx(terminalColors, classes.room)}
      style={{
        flexDirection: side === "top" ? "column-reverse" : "column",
        width: fitsContent ? "max-content" : sizes.width,
        height: sizes.height,
        fontFamily: toFontStack(fontFamily),
        fontSize,
      }}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only leaves the focus with the terminal */}
      <div className={classes.popup} onMouseDown={(event) => event.preventDefault()}>
        <div className={classes.rows}>
          {info && <SuggestionInfoRow message={info} icon={<AiIcon />} />}
          <SuggestionList
            // The list measures its rows once.
            key={fontSize}
            options={options}
            activeIndex={activeIndex}
            rowHeight={sizes.row}
            maxHeight={sizes.list - 2 * SPACING}
            onOptionClick={onOptionClick}
          />
          {waitsFor && (
            <SuggestionInfoRow
              message={waitsFor}
              icon={<CircularProgress size="1em" />}
              variant="secondary"
            />
          )}
        </div>
        {description && (
          <>
            <div className={classes.separator} />
            <div
              role="note"
              aria-label="Description"
              className={classes.description}
              style={{ maxHeight: sizes.description }}
            >
              {description}
            </div>
          </>
        )}
      </div>
    </div>
  );
}
