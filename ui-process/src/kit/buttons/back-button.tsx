/*
 * Draws a ghost button in the accent colour that leads back, with an arrow before its label or,
 * without a label, the arrow alone.
 */
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { BackArrowIcon } from "../icons/interface-icons.tsx";
import { Button, type ButtonProps } from "./button.tsx";

interface BackButtonProps extends ButtonProps {
  hasLabel?: boolean;
  children?: ReactNode;
}

const useStyles = defineStyles()({ button: { fontWeight: 700 } });

/**
 * Callers can override the defaults that precede the spread, but `iconOnly` and `leftIcon` always
 * follow from `hasLabel`.
 */
export function BackButton({ hasLabel = true, className, children, ...buttonProps }: BackButtonProps) {
  const { classes, cx } = useStyles();
  return (
    <Button
      aria-label="go back"
      variant="ghost"
      color="accent"
      size="medium"
      disableHover
      {...buttonProps}
      iconOnly={!hasLabel}
      leftIcon={hasLabel && <BackArrowIcon />}
      className={cx(classes.button, className)}
    >
      {hasLabel ? children : <BackArrowIcon />}
    </Button>
  );
}
