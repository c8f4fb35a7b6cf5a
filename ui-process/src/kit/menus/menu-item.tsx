import ButtonBase from "@mui/material/ButtonBase";
import { type ComponentPropsWithRef, type ReactNode, useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { InfoIcon } from "../icons/interface-icons.tsx";
import { Tooltip } from "../popups/tooltip.tsx";
import { ellipsis, inDark } from "../shared-rules.ts";

interface MenuItemProps extends ComponentPropsWithRef<"li"> {
  icon?: ReactNode;
  endAdornment?: ReactNode;
  selected?: boolean;
  disabled?: boolean;
  disableRipple?: boolean;
}

const useStyles = defineStyles<void, "end">()((_theme, _parameters, classes) => {
  const highlighted = {
    background: "var(--menu-item-hover-color)",
    [`& svg, & .${classes.end}`]: { color: "var(--menu-item-svg-hover-color)" },
  };
  return {
    item: {
      "--menu-item-hover-color": "var(--surface-additional-light)",
      "--menu-item-text-color": "var(--text-primary)",
      "--menu-item-svg-color": "var(--text-secondary)",
      "--menu-item-svg-hover-color": "var(--text-primary)",
      display: "flex",
      justifyContent: "flex-start",
      width: "100%",
      height: 40,
      padding: "5px 10px",
      borderRadius: "var(--corner-radius-medium)",
      color: "var(--menu-item-text-color)",
      cursor: "default",
      fontSize: 14,
      fontWeight: 450,
      letterSpacing: "normal",
      lineHeight: "21px",
      "&:hover, &:focus-visible": highlighted,
      "& svg": { color: "var(--menu-item-svg-color)" },
      "&.Mui-disabled": {
        color: "var(--text-disabled)",
        // The colour of disabled text is too close to that of a dark menu.
        [inDark]: { color: "var(--text-secondary)" },
        [`& svg, & .${classes.end}`]: { color: "inherit" },
      },
    },
    selected: highlighted,
    icon: {
      display: "flex",
      flexShrink: 0,
      width: 14,
      marginRight: 10,
      "& svg": { flexShrink: 0, width: 14, height: 14 },
    },
    label: { flex: 1, ...ellipsis },
    end: {
      display: "flex",
      flexShrink: 0,
      alignItems: "center",
      justifyContent: "flex-end",
      marginLeft: 10,
      color: "var(--menu-item-svg-color)",
    },
    // The info may explain why an item can't be chosen, so the pointer reaches it even then.
    info: { "&&": { color: "var(--light-grey-1)", pointerEvents: "auto" } },
  };
});

/** A row of a menu. */
export function MenuItem({ icon, endAdornment, selected, className, children, ...itemProps }: MenuItemProps) {
  const { classes, cx } = useStyles();
  return (
    <ButtonBase
      component="li"
      role="menuitem"
      tabIndex={-1}
      {...itemProps}
      className={cx(classes.item, selected && classes.selected, className)}
    >
      {icon && <span className={classes.icon}>{icon}</span>}
      <span className={classes.label}>{children}</span>
      {endAdornment && <span className={classes.end}>{endAdornment}</span>}
    </ButtonBase>
  );
}

interface MenuItemWithInfoProps {
  icon?: ReactNode;
  name: ReactNode;
  onClick?: () => void;
  disabled?: boolean;
  info: string;
}

/** A row that shows an explanation while the pointer is over its info icon. */
export function MenuItemWithInfo({ icon, name, onClick, disabled, info }: MenuItemWithInfoProps) {
  const { classes } = useStyles();
  const [isExplained, setExplained] = useState(false);
  return (
    <MenuItem
      icon={icon}
      disabled={disabled}
      onClick={disabled ? undefined : onClick}
      endAdornment={
        <Tooltip
          title={info}
          arrow
          placement="right"
          open={isExplained}
          disableFocusListener
          disableHoverListener
          disableTouchListener
        >
          <InfoIcon
            className={classes.info}
            aria-label={info}
            onMouseEnter={() => setExplained(true)}
            onMouseLeave={() => setExplained(false)}
          />
        </Tooltip>
      }
    >
      {name}
    </MenuItem>
  );
}

const useSeparatorStyles = defineStyles()({
  separator: { height: 1, margin: "5px 10px", border: "none", background: "var(--border-light)" },
});

export function MenuSeparator({ className }: { className?: string }) {
  const { classes, cx } = useSeparatorStyles();
  return <hr className={cx(classes.separator, className)} />;
}
