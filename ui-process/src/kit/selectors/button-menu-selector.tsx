/*
 * Draws a button row with the current state, and a menu whose two entries report the state the
 * user picks. Nothing is stored here: the choice goes to the owner, and the row and the check mark
 * change only when a new `isActive` comes back. A row that is disabled keeps its place and its
 * text but stops clicks itself.
 */
import ButtonBase from "@mui/material/ButtonBase";
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { CheckIcon } from "../icons/interface-icons.tsx";
import { Menu } from "../menus/menu.tsx";
import { ellipsis, focusRing, inDark } from "../shared-rules.ts";

interface ButtonMenuSelectorProps {
  icon: ReactNode;
  /**
   * Shown in the row and again in both menu entries, before the text that tells them apart.
   */
  title: string;
  /** Whether the feature is on. */
  isActive: boolean;
  /**
   * Gets the state that was picked, not a toggle. It is also called when the picked entry is the
   * current one, so it must bear a repeated value.
   */
  menuItemHandler: (isActive: boolean) => void;
  /** The row's title for each state. */
  enabledTitle: string;
  disabledTitle: string;
  /** The entries of the menu. */
  enableTitle: string;
  disableTitle: string;
  /**
   * Passed on as `aria-disabled` only, so the row can still be focused and read out, and still
   * receives clicks.
   */
  disabled?: boolean;
}

/**
 * `enabled` and `disabled` say whether the row can be used; `active` and `inactive` say whether
 * the feature is on. The doubled `&&` gives the hover colours more weight than a rule with a
 * single class. `mark` keeps its 14 pixels when it is empty, so the titles of both entries line
 * up.
 */
const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    justifyContent: "flex-start",
    gap: 12,
    width: "100%",
    padding: "6.5px 9px",
    border: "1px solid var(--border-basic)",
    borderRadius: "var(--corner-radius-medium)",
    color: "var(--form-input-color)",
    cursor: "default",
    fontSize: 14,
    lineHeight: "21px",
    transition: "background-color 0.2s, color 0.2s",
    "&:focus-visible": focusRing,
  },
  enabled: {
    background: "var(--main-form-bg)",
    [inDark]: { background: "none" },
    "&&:hover": { background: "var(--list-hover)", color: "var(--text-primary)" },
  },
  disabled: {
    color: "var(--text-disabled)",
    borderColor: "var(--light-grey-4)",
    [inDark]: { borderColor: "var(--dark-grey-5)" },
  },
  icon: {
    display: "flex",
    flexShrink: 0,
    width: 14,
    color: "var(--text-secondary)",
    "& svg": { width: 14, height: 14 },
  },
  title: { flex: 1, textAlign: "left", ...ellipsis },
  active: { color: "var(--text-primary)" },
  inactive: { color: "var(--form-input-color)" },
  menu: {
    width: 269,
    maxWidth: 269,
    padding: 5,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-c)",
  },
  entry: {
    display: "flex",
    width: "100%",
    padding: "9.5px 10px",
    borderRadius: "var(--corner-radius-medium)",
    color: "var(--text-primary)",
    cursor: "default",
    fontSize: 14,
    lineHeight: "21px",
    transition: "background-color 0.2s",
    "&:hover, &:focus-visible": { background: "var(--surface-additional-light)" },
  },
  mark: { display: "flex", flexShrink: 0, width: 14, marginRight: 10 },
});

/** A row that tells whether something is on, and a menu of two entries to change it. */
export function ButtonMenuSelector({
  icon,
  title,
  isActive,
  menuItemHandler,
  enabledTitle,
  disabledTitle,
  enableTitle,
  disableTitle,
  disabled = false,
}: ButtonMenuSelectorProps) {
  const { classes, cx } = useStyles();
  // `value` is both what a click reports and what is compared with `isActive`. With `isActive`
  // true the first entry is checked, and a click on the second reports false. The texts serve as
  // React keys below, so the two must differ.
  const entries = [
    { value: true, text: enableTitle },
    { value: false, text: disableTitle },
  ];
  return (
    // The menu draws no box of its own, and a form spaces its rows by their margins.
    <div>
      <Menu
        className={classes.menu}
        anchorOrigin={{ vertical: "top", horizontal: "left" }}
        transformOrigin={{ vertical: "top", horizontal: "left" }}
        toggler={
          <ButtonBase
            aria-disabled={disabled || undefined}
            disableRipple={disabled}
            className={cx(classes.row, disabled ? classes.disabled : classes.enabled)}
            onClick={(event) => {
              // A usable row does nothing here and lets the click go on, as the menu has this
              // button as its toggler. For a disabled row the click ends at the button.
              if (!disabled) return;
              event.preventDefault();
              event.stopPropagation();
            }}
          >
            <span className={classes.icon}>{icon}</span>
            <span className={classes.title}>{title}</span>
            <span className={isActive ? classes.active : classes.inactive}>
              {isActive ? enabledTitle : disabledTitle}
            </span>
          </ButtonBase>
        }
      >
        {({ closeMenu }) =>
          entries.map(({ value, text }) => (
            <ButtonBase
              key={text}
              role="menuitemradio"
              aria-checked={value === isActive}
              className={classes.entry}
              onClick={() => {
                // The owner hears of the choice before the menu closes; if the handler throws, the
                // menu stays open.
                menuItemHandler(value);
                closeMenu();
              }}
            >
              <span className={classes.mark}>{value === isActive && <CheckIcon />}</span>
              <span className={classes.title}>{title}</span>
              <span>{text}</span>
            </ButtonBase>
          ))
        }
      </Menu>
    </div>
  );
}
