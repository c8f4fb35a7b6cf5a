/*
 * Shows the current choice as a small button that opens a menu of the alternatives. The caller
 * owns the value: a click on an entry closes the menu and reports through `onChange`, and the
 * check moves only when the caller passes a new `value`. Further entries can be added at the end
 * through `children`, which gets the function that closes the menu.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { Fragment, type ReactNode } from "react";
import { defineStyles } from "../kit/define-styles.ts";
import { CheckIcon, DownArrowIcon } from "../kit/icons/interface-icons.tsx";
import { Menu } from "../kit/menus/menu.tsx";
import { MenuItem, MenuSeparator } from "../kit/menus/menu-item.tsx";
import { focusRing } from "../kit/shared-rules.ts";

/**
 * Values are compared with `===`, so an object must be the very same reference to get the check.
 * The label is also the React key, so labels must differ within one menu.
 */
export interface Choice<Value> {
  value: Value;
  label: string;
  /** A divider stands above it. */
  isSetApart?: boolean;
}

interface ChoiceMenuProps<Value> {
  value: Value;
  /** What the closed drop-down says. */
  label: string;
  choices: readonly Choice<Value>[];
  disabled?: boolean;
  /**
   * Set as an inline style, it outranks the class rules, so a given color also shows while the
   * button is disabled.
   */
  color?: string;
  /**
   * Called also when the current choice is picked again, so it must cope with an unchanged value.
   */
  onChange(value: Value): void;
  /** Ends the menu. */
  children?(closeMenu: () => void): ReactNode;
}

const useStyles = defineStyles()({
  value: {
    flexShrink: 0,
    gap: 6,
    padding: "4px 8px",
    borderRadius: "var(--corner-radius-medium)",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    lineHeight: "21px",
    whiteSpace: "nowrap",
    "&:hover": { background: "var(--list-hover)" },
    "&:focus-visible": focusRing,
    "&:disabled": { color: "var(--text-secondary)" },
    "& svg": { width: 10, height: 10 },
  },
  menu: { boxSizing: "border-box", width: 178, minWidth: 178 },
});

/** A small drop-down for the end of a row, with a check at the current choice. */
export function ChoiceMenu<Value>({
  value,
  label,
  choices,
  disabled,
  color,
  onChange,
  children,
}: ChoiceMenuProps<Value>) {
  const { classes } = useStyles();
  const toggler = (
    <ButtonBase className={classes.value} style={{ color }} aria-label={label} disabled={disabled}>
      {label}
      <DownArrowIcon />
    </ButtonBase>
  );
  // The bare button is returned without a menu around it, so there is nothing to open.
  if (disabled) return toggler;
  return (
    <Menu
      className={classes.menu}
      toggler={toggler}
      anchorOrigin={{ vertical: "bottom", horizontal: "center" }}
      transformOrigin={{ vertical: "top", horizontal: "right" }}
    >
      {({ closeMenu }) => (
        <>
          {choices.map((choice) => (
            <Fragment key={choice.label}>
              {choice.isSetApart && <MenuSeparator />}
              <MenuItem
                role="menuitemradio"
                aria-checked={choice.value === value}
                endAdornment={choice.value === value && <CheckIcon />}
                onClick={() => {
                  // The menu is told to close before the caller hears of the choice, so closing
                  // does not depend on what `onChange` does or whether it throws.
                  closeMenu();
                  onChange(choice.value);
                }}
              >
                {choice.label}
              </MenuItem>
            </Fragment>
          ))}
          {children?.(closeMenu)}
        </>
      )}
    </Menu>
  );
}
