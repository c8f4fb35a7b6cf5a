import ButtonBase from "@mui/material/ButtonBase";
import { terminalTabTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { innerFocusRing, noDrag } from "../../kit/shared-rules.ts";

interface StaticTabProps {
  tabId: string;
  title: string;
  icon: Icon;
  isSelected: boolean;
  onClick: (tabId: string) => void;
}

const useStyles = defineStyles()({
  tab: {
    display: "flex",
    flexShrink: 0,
    gap: 8,
    height: 34,
    padding: "0 12px",
    borderRadius: "var(--corner-radius-small-medium)",
    color: terminalTabTokens.textColor.value,
    cursor: "default",
    fontFamily: "inherit",
    fontSize: 14,
    fontWeight: 500,
    transition: "background-color 0.1s, color 0.1s",
    ...noDrag,
    "&:hover": {
      background: terminalTabTokens.backgroundColorHover.value,
      color: terminalTabTokens.textColorSelected.value,
    },
    "&:focus-visible": innerFocusRing,
  },
  selected: {
    background: terminalTabTokens.backgroundColorSelected.value,
    color: terminalTabTokens.textColorSelected.value,
    "&:hover": { background: terminalTabTokens.backgroundColorSelected.value },
  },
  icon: { flexShrink: 0, width: 16, height: 16 },
});

/** A tab that every window has. */
export function StaticTab({ tabId, title, icon: TabIcon, isSelected, onClick }: StaticTabProps) {
  const { classes, cx } = useStyles();
  return (
    <ButtonBase
      disableRipple
      aria-current={isSelected ? "page" : undefined}
      className={cx(classes.tab, isSelected && classes.selected)}
      onClick={() => onClick(tabId)}
    >
      <TabIcon className={classes.icon} />
      {title}
    </ButtonBase>
  );
}
