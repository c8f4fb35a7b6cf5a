import ButtonBase from "@mui/material/ButtonBase";
import useMediaQuery from "@mui/material/useMediaQuery";
import type { MouseEvent, ReactNode } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { Tooltip } from "../../kit/popups/tooltip.tsx";
import { ellipsis, innerFocusRing } from "../../kit/shared-rules.ts";

interface NavigationEntry {
  path: string;
  title: string;
  icon: Icon;
}

interface NavigationPanelProps {
  label: string;
  entries: NavigationEntry[];
  currentPath: string;
  onSelect: (path: string) => void;
  /** Shown at the bottom. */
  footer?: ReactNode;
}

/** In a narrower window only the icons show. */
export const isPanelCompact = "@media (max-width: 800px)";

const useStyles = defineStyles<void, "icon">()((_theme, _parameters, classes) => ({
  panel: {
    display: "flex",
    flexDirection: "column",
    flexShrink: 0,
    gap: 2,
    width: 200,
    padding: "5px 10px 10px",
    overflowY: "auto",
    // A scroll bar would push the icons off their centre.
    [isPanelCompact]: { width: 56, scrollbarWidth: "none" },
  },
  entry: {
    display: "flex",
    flexShrink: 0,
    justifyContent: "flex-start",
    gap: 12,
    width: "100%",
    height: 36,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    color: "var(--text-secondary)",
    cursor: "default",
    fontFamily: "inherit",
    fontSize: 14,
    fontWeight: 500,
    transition: "background-color 0.1s, color 0.1s",
    "&:hover": { background: "var(--surface-hover-basic)", color: "var(--text-primary)" },
    "&:focus-visible": innerFocusRing,
    "&:disabled": { color: "var(--text-disabled)" },
  },
  selected: {
    background: "var(--surface-additional-basic)",
    color: "var(--text-primary)",
    "&:hover": { background: "var(--surface-additional-basic)" },
    [`& .${classes.icon}`]: { color: "var(--sidebar-accent)" },
  },
  icon: { flexShrink: 0, width: 16, height: 16 },
  title: { ...ellipsis, [isPanelCompact]: { display: "none" } },
  small: { height: 28, fontSize: 13, fontWeight: 400 },
  end: {
    display: "flex",
    alignItems: "center",
    gap: 6,
    marginLeft: "auto",
    [isPanelCompact]: { display: "none" },
  },
  space: { flex: 1 },
}));

/** The list of a window's screens, at its left side. */
export function NavigationPanel({ label, entries, currentPath, onSelect, footer }: NavigationPanelProps) {
  const { classes } = useStyles();
  return (
    <nav aria-label={label} className={classes.panel}>
      {entries.map((entry) => (
        <NavigationButton
          key={entry.path}
          {...entry}
          isSelected={entry.path === currentPath}
          onClick={() => onSelect(entry.path)}
        />
      ))}
      <span className={classes.space} />
      {footer}
    </nav>
  );
}

interface NavigationButtonProps extends Pick<NavigationEntry, "title" | "icon"> {
  isSelected?: boolean;
  /** For the links under the list. */
  isSmall?: boolean;
  disabled?: boolean;
  /** Shown at the end of the row. */
  end?: ReactNode;
  onClick: (event: MouseEvent<HTMLElement>) => void;
}

export function NavigationButton({
  title,
  icon: EntryIcon,
  isSelected,
  isSmall,
  disabled,
  end,
  onClick,
}: NavigationButtonProps) {
  const { classes, cx } = useStyles();
  const isTitleHidden = useMediaQuery(isPanelCompact);
  return (
    <Tooltip title={isTitleHidden ? title : ""} placement="right">
      <ButtonBase
        disableRipple
        disabled={disabled}
        aria-label={title}
        aria-current={isSelected ? "page" : undefined}
        className={cx(classes.entry, isSmall && classes.small, isSelected && classes.selected)}
        onClick={onClick}
      >
        <EntryIcon className={classes.icon} />
        <span className={classes.title}>{title}</span>
        {end && <span className={classes.end}>{end}</span>}
      </ButtonBase>
    </Tooltip>
  );
}
