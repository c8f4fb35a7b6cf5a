import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { CheckIcon, DownArrowIcon } from "../icons/interface-icons.tsx";
import { Menu } from "../menus/menu.tsx";
import { MenuItem } from "../menus/menu-item.tsx";
import { ellipsis, focusRing } from "../shared-rules.ts";

export interface SelectItem<Value> {
  /** Shown, and unique among the items. */
  name: string;
  value: Value;
}

interface SelectFieldProps<Value> {
  /** Of the button. */
  id?: string;
  title: ReactNode;
  value: Value;
  onChange: (value: Value) => void;
  items: readonly SelectItem<Value>[];
  disabled?: boolean;
  className?: string;
}

const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 10,
    width: "100%",
    color: "var(--text-primary)",
    fontSize: 14,
    lineHeight: "21px",
  },
  button: {
    display: "inline-flex",
    alignItems: "center",
    gap: 8,
    minWidth: 0,
    margin: "-4px -8px -4px 0",
    padding: "4px 8px",
    border: "none",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "transparent",
    color: "inherit",
    "&:hover, &[aria-expanded=true]": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": focusRing,
    "&:disabled": { background: "none", color: "var(--text-disabled)" },
  },
  name: ellipsis,
  arrow: { flexShrink: 0, transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
});

/** A title and a small button that picks one of a short list. */
export function SelectField<Value>({
  id,
  title,
  value,
  onChange,
  items,
  disabled,
  className,
}: SelectFieldProps<Value>) {
  const { classes, cx } = useStyles();
  const shown = items.find((item) => item.value === value) ?? items[0];
  return (
    <div className={cx(classes.row, className)}>
      {title}
      <Menu
        position="right"
        toggler={(isOpen) => (
          <button id={id} type="button" disabled={disabled} className={classes.button}>
            <span className={classes.name}>{shown?.name}</span>
            <DownArrowIcon className={cx(classes.arrow, isOpen && classes.turned)} />
          </button>
        )}
      >
        {({ closeMenu }) =>
          items.map((item) => (
            <MenuItem
              key={item.name}
              selected={item === shown}
              endAdornment={item === shown && <CheckIcon />}
              onClick={() => {
                onChange(item.value);
                closeMenu();
              }}
            >
              {item.name}
            </MenuItem>
          ))
        }
      </Menu>
    </div>
  );
}
