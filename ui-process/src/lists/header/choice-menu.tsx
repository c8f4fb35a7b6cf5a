/*
 * Shows one choice out of a list as an icon button whose menu offers the whole list as radio
 * items. It keeps no choice of its own: a click goes to the caller, and the icon and the check
 * mark change when the caller passes a new current choice.
 */
import { Fragment } from "react";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { CheckIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem, MenuSeparator } from "../../kit/menus/menu-item.tsx";

export interface Choice {
  /**
   * Also serves as the React key of the menu item, so it must be unique within one menu.
   */
  title: string;
  icon: Icon;
  hasSeparatorAfter?: boolean;
}

interface ChoiceMenuProps<Item extends Choice> {
  label: string;
  choices: readonly Item[];
  /**
   * Compared by identity, so it must be the very object from the choices. An equal copy would
   * still give the button its icon, but no item would be checked.
   */
  current: Item;
  onChoose: (choice: Item) => void;
  dark?: boolean;
}

const useStyles = defineStyles()({ menu: { marginTop: 5 } });

/** A button of the header that shows the current choice by its icon, and opens the menu of all of them. */
export function ChoiceMenu<Item extends Choice>({
  label,
  choices,
  current,
  onChoose,
  dark,
}: ChoiceMenuProps<Item>) {
  const { classes } = useStyles();
  return (
    <Menu
      position="right"
      dark={dark}
      className={classes.menu}
      toggler={
        <IconButton size="medium" aria-label={label}>
          <current.icon />
        </IconButton>
      }
    >
      {({ closeMenu }) =>
        choices.map((choice) => (
          <Fragment key={choice.title}>
            <MenuItem
              role="menuitemradio"
              aria-checked={choice === current}
              icon={<choice.icon />}
              endAdornment={choice === current && <CheckIcon />}
              onClick={() => {
                // Runs for the current choice as well, so the caller may be given the value it
                // already has.
                onChoose(choice);
                closeMenu();
              }}
            >
              {choice.title}
            </MenuItem>
            {choice.hasSeparatorAfter && <MenuSeparator />}
          </Fragment>
        ))
      }
    </Menu>
  );
}
