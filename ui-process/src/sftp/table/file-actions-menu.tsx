import { Fragment } from "react";
import { CheckIcon, defineStyles, Menu, MenuItem, type MenuProps, MenuSeparator } from "../../kit/index.ts";
import type { FileAction } from "./use-file-actions.ts";

const useStyles = defineStyles()({
  menu: { minWidth: 140, maxWidth: 250 },
  item: { "&&": { height: 34 } },
  destructive: { "&&": { "--menu-item-text-color": "var(--text-destructive)" } },
});

/** Closes before the chosen action runs. */
export function FileActionsMenu({
  groups,
  ...menuProps
}: Omit<MenuProps, "children"> & { groups: FileAction[][] }) {
  const { classes, cx } = useStyles();
  return (
    <Menu disableBackdrop {...menuProps} className={classes.menu}>
      {({ closeMenu }) =>
        groups.map((actions, position) => (
          <Fragment key={position}>
            {position > 0 && <MenuSeparator />}
            {actions.map(({ title, onClick, disabled, isDestructive, isChecked }) => (
              <MenuItem
                key={title}
                {...(isChecked !== undefined && { role: "menuitemcheckbox", "aria-checked": isChecked })}
                disabled={disabled}
                className={cx(classes.item, isDestructive && classes.destructive)}
                endAdornment={isChecked && <CheckIcon />}
                onClick={() => {
                  closeMenu();
                  onClick();
                }}
              >
                {title}
              </MenuItem>
            ))}
          </Fragment>
        ))
      }
    </Menu>
  );
}
