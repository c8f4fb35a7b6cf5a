/*
 * Draws the icon button that closes something, under a fixed accessible name that callers cannot
 * replace.
 */
import { defineStyles } from "../define-styles.ts";
import { CloseIcon } from "../icons/interface-icons.tsx";
import { IconButton, type IconButtonProps } from "./icon-button.tsx";

/**
 * Smaller than the 14 pixels a medium icon button gives an svg without a class.
 */
const useStyles = defineStyles()({ icon: { width: 10, height: 10 } });

/** Closes a dialog or a panel. */
export function CloseButton(props: Omit<IconButtonProps, "aria-label">) {
  return (
    <IconButton size="medium" {...props} aria-label="Close">
      <CloseIcon className={useStyles().classes.icon} />
    </IconButton>
  );
}
