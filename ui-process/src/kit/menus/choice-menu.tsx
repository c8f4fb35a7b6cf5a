import { Fragment, type ReactNode } from "react";
import { CheckIcon } from "../icons/interface-icons.tsx";
import { Menu, type MenuProps } from "./menu.tsx";
import { MenuItem, MenuSeparator } from "./menu-item.tsx";

export interface Choice<Value> {
  /** Shown, and unique among the choices. */
  name: string;
  value: Value;
  icon?: ReactNode;
  /** A line stands above it. */
  isSetApart?: boolean;
}

export interface ChoiceMenuProps<Value> extends Omit<MenuProps, "children"> {
  choices: readonly Choice<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  /** Ends the menu. */
  children?: (closeMenu: () => void) => ReactNode;
}

/** A menu that picks one of a short list, with a tick at the current choice. */
export function ChoiceMenu<Value>({
  choices,
  value,
  onChange,
  children,
  ...menuProps
}: ChoiceMenuProps<Value>) {
  return (
    <Menu {...menuProps}>
      {({ closeMenu }) => (
        <>
          {choices.map((choice) => (
            <Fragment key={choice.name}>
              {choice.isSetApart && <MenuSeparator />}
              <MenuItem
                role="menuitemradio"
                aria-checked={choice.value === value}
                icon={choice.icon}
                endAdornment={choice.value === value && <CheckIcon />}
                onClick={() => {
                  closeMenu();
                  onChange(choice.value);
                }}
              >
                {choice.name}
              </MenuItem>
            </Fragment>
          ))}
          {children?.(closeMenu)}
        </>
      )}
    </Menu>
  );
}
