import type { ComponentPropsWithoutRef, ReactNode, Ref } from "react";
import { defineStyles } from "../define-styles.ts";
import { CheckIcon } from "../icons/interface-icons.tsx";
import { type Anchor, type LayerPosition, PositionedLayer } from "../popups/positioned-layer.tsx";
import { ellipsis, floatingShadow } from "../shared-rules.ts";
import type { Combobox } from "./use-combobox.ts";

interface OptionListProps extends Omit<ComponentPropsWithoutRef<"div">, "id" | "role"> {
  combobox: Combobox;
  anchor: Anchor;
  position?: LayerPosition;
  fullWidth?: boolean;
  /** In its place, the list has the colours of what is around it. */
  disablePortal?: boolean;
  ref?: Ref<HTMLDivElement>;
}

const below: LayerPosition = { placement: "bottom-start", offset: [0, 5], flips: true };

const useStyles = defineStyles()({
  list: {
    minWidth: 180,
    maxHeight: 202,
    padding: 5,
    overflowY: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: floatingShadow,
    color: "var(--text-primary)",
    fontSize: 14,
  },
  option: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 10,
    minHeight: 32,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-medium)",
    cursor: "default",
    "&[aria-selected=true]": { background: "var(--row-highlighted)" },
  },
  name: ellipsis,
  notice: { padding: "6px 10px", color: "var(--text-secondary)" },
});

/** The options of a combobox, in a layer under its field. */
export function OptionList({
  combobox,
  anchor,
  position = below,
  className,
  children,
  ...props
}: OptionListProps) {
  const { classes, cx } = useStyles();
  return (
    <PositionedLayer
      {...props}
      {...combobox.listProps}
      anchor={anchor}
      position={position}
      className={cx(classes.list, className)}
      // The list is only open while the field has the focus.
      onMouseDown={(event) => event.preventDefault()}
    >
      {children}
    </PositionedLayer>
  );
}

interface OptionProps extends ComponentPropsWithoutRef<"div"> {
  combobox: Combobox;
  index: number;
  /** Gives it a tick. */
  isChosen?: boolean;
  endAdornment?: ReactNode;
}

export function Option({
  combobox,
  index,
  isChosen,
  endAdornment,
  className,
  children,
  ...props
}: OptionProps) {
  const { classes, cx } = useStyles();
  return (
    <div {...props} {...combobox.getOptionProps(index)} className={cx(classes.option, className)}>
      {typeof children === "string" ? <span className={classes.name}>{children}</span> : children}
      {endAdornment}
      {isChosen && <CheckIcon />}
    </div>
  );
}

/** What a list says that has nothing to choose. */
export function ListNotice({ children }: { children: ReactNode }) {
  return <div className={useStyles().classes.notice}>{children}</div>;
}
