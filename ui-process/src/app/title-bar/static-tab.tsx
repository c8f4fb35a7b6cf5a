/*
 * Renders a tab with an icon, a title and an optional adornment that slides in while the tab is
 * selected. Selection and compactness come from the parent, and the tab keeps no state of its own:
 * a click only reports its id. The two props together decide whether the title stands in the tab
 * or in its tooltip.
 */
import ButtonBase from "@mui/material/ButtonBase";
import Collapse from "@mui/material/Collapse";
import type { ReactNode } from "react";
import { terminalTabTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { ellipsis, innerFocusRing, noDrag } from "../../kit/shared-rules.ts";
import { TabTooltip } from "../../tabs/items/tab-shortcuts.tsx";

interface StaticTabProps {
  tabId: string;
  title: string;
  icon: Icon;
  isSelected: boolean;
  /** While it is not selected, it shows only its icon. */
  isCompact?: boolean;
  shortcutIndex?: number;
  /** Rendered after the title. */
  titleSuffix?: ReactNode;
  /** Slides in at the end while the tab is selected. */
  endAdornment?: ReactNode;
  /**
   * Gets the id, so one handler can serve several tabs.
   */
  onClick: (tabId: string) => void;
}

/**
 * `selected` repeats its background under `:hover`, because the hover rule of `tab` is more
 * specific and would win otherwise. The negative margin of `end` moves the adornment 8px into the
 * 12px of padding at the button's right.
 */
const useStyles = defineStyles()({
  tab: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    height: 34,
    borderRadius: "var(--corner-radius-small-medium)",
    color: terminalTabTokens.textColor.value,
    transition: "background-color 0.1s, color 0.1s",
    ...noDrag,
    "&:hover": {
      background: terminalTabTokens.backgroundColorHover.value,
      color: terminalTabTokens.textColorSelected.value,
    },
  },
  selected: {
    background: terminalTabTokens.backgroundColorSelected.value,
    color: terminalTabTokens.textColorSelected.value,
    "&:hover": { background: terminalTabTokens.backgroundColorSelected.value },
  },
  button: {
    gap: 8,
    height: "100%",
    padding: "0 12px",
    borderRadius: "inherit",
    cursor: "default",
    fontFamily: "inherit",
    fontSize: 14,
    fontWeight: 500,
    "&:focus-visible": innerFocusRing,
  },
  icon: { flexShrink: 0, width: 16, height: 16 },
  title: { maxWidth: 150, ...ellipsis },
  end: { marginLeft: -8, paddingRight: 2, display: "flex" },
});

/** A tab that every window has. */
export function StaticTab({
  tabId,
  title,
  icon: TabIcon,
  isSelected,
  isCompact,
  shortcutIndex,
  titleSuffix,
  endAdornment,
  onClick,
}: StaticTabProps) {
  const { classes, cx } = useStyles();
  // A compact tab shows its title once it is selected. While it is icon only, the tooltip takes
  // over the title, and `aria-label` keeps the name for assistive technology in both cases.
  const isIconOnly = isCompact && !isSelected;
  // The adornment stands beside the button, not inside it, so it may hold buttons itself. A key
  // press on the tab arrives as a click with a count of 0 and passes the check below, as does a
  // single click with 1; the second click of a double click has 2 and is dropped.
  return (
    <div className={cx(classes.tab, isSelected && classes.selected)}>
      <TabTooltip
        title={isIconOnly ? title : undefined}
        shortcutIndex={shortcutIndex}
        isDisabled={isSelected}
      >
        <ButtonBase
          disableRipple
          aria-label={title}
          aria-current={isSelected ? "page" : undefined}
          className={classes.button}
          // After a double click, the offer of an account would be there twice.
          onClick={({ detail: clickCount }) => clickCount < 2 && onClick(tabId)}
        >
          <TabIcon className={classes.icon} />
          {!isIconOnly && <span className={classes.title}>{title}</span>}
          {titleSuffix}
        </ButtonBase>
      </TabTooltip>
      <Collapse in={isSelected && Boolean(endAdornment)} orientation="horizontal" timeout={150} unmountOnExit>
        <div className={classes.end}>{endAdornment}</div>
      </Collapse>
    </div>
  );
}
