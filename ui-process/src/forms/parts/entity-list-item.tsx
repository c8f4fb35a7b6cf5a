import type { ComponentPropsWithRef, ReactNode } from "react";
import { defineStyles, EntityItem } from "../../kit/index.ts";

interface EntityListItemProps extends Omit<ComponentPropsWithRef<"div">, "onSelect"> {
  selected?: boolean;
  /** On a click, and on gaining the focus unless `onFocus` is given. */
  onSelect?: () => void;
  endAdornment?: ReactNode;
}

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 10, padding: 10, outline: "none" },
  withEnd: { justifyContent: "space-between" },
});

/** A row of a short list in which one entry is selected. */
export function EntityListItem({
  selected = false,
  onSelect,
  onFocus = onSelect,
  endAdornment,
  className,
  children,
  ...rowProps
}: EntityListItemProps) {
  const { classes, cx } = useStyles();
  return (
    <EntityItem
      role="option"
      aria-selected={selected}
      tabIndex={0}
      {...rowProps}
      selected={selected}
      className={cx(classes.row, Boolean(endAdornment) && classes.withEnd, className)}
      onClick={onSelect}
      onFocus={onFocus}
    >
      {children}
      {endAdornment}
    </EntityItem>
  );
}
