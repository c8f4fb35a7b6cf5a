import { useState } from "react";
import { useDispatch, useStore } from "react-redux";
import { changeSaveCredentials, saveCredentialsSelector } from "#shared/state/connection-flow.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem } from "../../kit/menus/menu-item.tsx";
import { useIsCompactFlow } from "../compact.ts";

const useStyles = defineStyles()({
  split: { display: "flex", flexShrink: 0, gap: 1 },
  main: { borderTopRightRadius: 0, borderBottomRightRadius: 0 },
  arrow: { borderTopLeftRadius: 0, borderBottomLeftRadius: 0 },
  icon: { transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
});

interface ContinueSplitButtonProps {
  /** Whether what the user has entered can be saved to the host. */
  ableToSave: boolean;
  shouldSave: boolean;
  disabled?: boolean;
  loading?: boolean;
  onClick: () => void;
  onClickMenuItem: () => void;
}

/** Continues, with or without saving what was entered; the menu offers the other choice. */
export function ContinueSplitButton({
  ableToSave,
  shouldSave,
  disabled = false,
  loading = false,
  onClick,
  onClickMenuItem,
}: ContinueSplitButtonProps) {
  const { classes, cx } = useStyles();
  const size = useIsCompactFlow() ? "small" : "large";
  const texts = ["Continue & Save", "Continue"];
  const [text, otherText] = shouldSave && ableToSave ? texts : texts.toReversed();
  return (
    <div className={classes.split}>
      <Button
        color="accent"
        size={size}
        disabled={disabled}
        progress={loading}
        className={cx(ableToSave && classes.main)}
        onClick={onClick}
      >
        {text}
      </Button>
      {ableToSave && (
        <Menu
          position="right"
          toggler={(isOpen) => (
            <Button color="accent" size={size} iconOnly aria-label="Open menu" className={classes.arrow}>
              <DownArrowIcon className={cx(classes.icon, isOpen && classes.turned)} />
            </Button>
          )}
        >
          {({ closeMenu }) => (
            <MenuItem
              disabled={disabled}
              onClick={() => {
                closeMenu();
                onClickMenuItem();
              }}
            >
              {otherText}
            </MenuItem>
          )}
        </Menu>
      )}
    </div>
  );
}

/**
 * The remembered save choice as it was when the page appeared, and two ways to continue: with it, or with the
 * opposite choice, which is then remembered.
 */
export function useSaveChoice(proceed: (isSaved: boolean) => void) {
  const dispatch = useDispatch();
  const store = useStore<RootState>();
  const [shouldSave] = useState(() => saveCredentialsSelector(store.getState()));
  return {
    shouldSave,
    onClick: () => proceed(shouldSave),
    onClickMenuItem: () => {
      dispatch(changeSaveCredentials(!shouldSave));
      proceed(!shouldSave);
    },
  };
}
