import { mdiAccountMultiple, mdiStar } from "@mdi/js";
import { type ReactNode, useEffect, useRef } from "react";
import { getActiveTerminal } from "#shared/state/terminals-selectors.ts";
import type { ThemeUsage } from "#shared/state/theme-usages.ts";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { sidePanelTokens } from "../../kit/colors/side-panel-colors.ts";
import type { ThemeData } from "../../kit/colors/theme-data.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { focusRing, inDark } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { ThemePreview } from "./theme-preview.tsx";

const UsageIcon = createPathIcon("UsageIcon", mdiAccountMultiple, 12);
const DefaultSchemeIcon = createPathIcon("DefaultSchemeIcon", mdiStar, 12);

const {
  listItemBackgroundColor,
  listItemBackgroundColorActive,
  listItemBackgroundColorHover,
  listItemColor,
  listItemColorActive,
  listItemColorHover,
  listItemSubtitleColor,
  listItemSubtitleColorActive,
  listItemSubtitleColorHover,
} = sidePanelTokens;

const useStyles = defineStyles()({
  card: {
    position: "relative",
    display: "flex",
    alignItems: "center",
    gap: 8,
    boxSizing: "border-box",
    minWidth: 0,
    padding: "4px 8px 4px 4px",
    border: "2px solid transparent",
    borderRadius: "var(--corner-radius-medium)",
    background: listItemBackgroundColor.value,
    color: listItemColor.value,
    textAlign: "left",
    cursor: "pointer",
    "&:hover": { background: listItemBackgroundColorHover.value, color: listItemColorHover.value },
    "&:hover [data-usage]": { color: listItemSubtitleColorHover.value },
    "&:focus-visible": focusRing,
  },
  // The side panel defines these colours; a page of the program needs its own.
  onPage: {
    [listItemBackgroundColor.name]: "transparent",
    [listItemBackgroundColorHover.name]: "var(--card-b)",
    [listItemBackgroundColorActive.name]: "var(--card-b)",
    [listItemColor.name]: "var(--text-primary)",
    [listItemColorActive.name]: "var(--text-accent)",
    [listItemColorHover.name]: "var(--text-accent)",
    [listItemSubtitleColor.name]: "var(--text-secondary)",
    [listItemSubtitleColorActive.name]: "var(--text-accent)",
    [listItemSubtitleColorHover.name]: "var(--text-accent)",
    scrollMarginBottom: 10,
  },
  onTerminal: { borderWidth: 1 },
  active: {
    background: listItemBackgroundColorActive.value,
    color: listItemColorActive.value,
    "& [data-usage]": { color: listItemSubtitleColorActive.value },
  },
  highlighted: { borderColor: "var(--light-grey-3)", [inDark]: { borderColor: "var(--dark-grey-7)" } },
  dashed: { borderWidth: 1, borderStyle: "dashed", borderColor: "currentColor" },
  disabled: {
    borderColor: "var(--light-grey-4)",
    pointerEvents: "none",
    [inDark]: { borderColor: "var(--dark-grey-5)" },
  },
  texts: { display: "flex", flexDirection: "column", flex: 1, minWidth: 0 },
  usage: { display: "flex", alignItems: "center", gap: 4, minHeight: 18, fontSize: 12, lineHeight: "18px" },
  pageUsage: { color: listItemSubtitleColor.value },
});

interface ThemeItemProps {
  theme: ThemeData;
  isActive?: boolean;
  onClick?: () => void;
  disabled?: boolean;
  isHighLighted?: boolean;
  isDashed?: boolean;
  endAdornment?: ReactNode;
  showCountOfUses?: boolean;
  usage?: ThemeUsage;
  enableAutoScroll?: boolean;
  /** The text colour of the terminal behind the card; none on the program's own pages. */
  themeTextColor?: string;
}

/** A colour scheme as a card to choose it by. */
export function ThemeItem({
  theme,
  isActive = false,
  onClick,
  disabled = false,
  isHighLighted = false,
  isDashed = false,
  endAdornment,
  showCountOfUses = false,
  usage = null,
  enableAutoScroll = false,
  themeTextColor,
}: ThemeItemProps) {
  const { classes, cx } = useStyles();
  const card = useRef<HTMLDivElement>(null);
  const activeTerminalId = useSelectorWithWindowId(getActiveTerminal)?.id;
  // Another terminal may have the same scheme.
  useEffect(() => {
    if (enableAutoScroll && isActive) card.current?.scrollIntoView({ block: "nearest" });
  }, [enableAutoScroll, isActive, activeTerminalId]);

  return (
    <div
      ref={card}
      role="option"
      aria-selected={isActive}
      aria-disabled={disabled}
      tabIndex={disabled || !onClick ? -1 : 0}
      className={cx(
        classes.card,
        themeTextColor ? classes.onTerminal : classes.onPage,
        isHighLighted && classes.highlighted,
        isDashed && classes.dashed,
        disabled && classes.disabled,
        isActive && classes.active,
      )}
      onClick={onClick}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || !["Enter", " "].includes(event.key)) return;
        event.preventDefault();
        onClick?.();
      }}
    >
      <ThemePreview theme={theme} />
      <span className={classes.texts}>
        <Typography color="inherit" ellipsis>
          {theme.themeTitle}
        </Typography>
        {showCountOfUses && (
          <span data-usage className={cx(classes.usage, !themeTextColor && classes.pageUsage)}>
            <UsageOf schemeName={theme.schemeName} usage={usage} />
          </span>
        )}
      </span>
      {endAdornment}
    </div>
  );
}

function UsageOf({ schemeName, usage }: { schemeName: string; usage: ThemeUsage }) {
  if (schemeName === "vellmar dark") return <DefaultSchemeIcon aria-label="Default" />;
  if (usage === null) return null;
  return (
    <>
      {usage !== "new" && <UsageIcon />}
      {usage}
    </>
  );
}
