import type { ComponentPropsWithRef, ReactNode } from "react";
import { IconButton } from "../buttons/icon-button.tsx";
import { defineStyles } from "../define-styles.ts";
import { CloudErrorIcon, MoreIcon, PencilIcon } from "../icons/interface-icons.tsx";
import { Tooltip } from "../popups/tooltip.tsx";
import { chosenFrame } from "../shared-rules.ts";
import { PickerItem, type PickerItemProps } from "./item-layout.tsx";

interface EntityItemProps extends ComponentPropsWithRef<"div"> {
  selected?: boolean;
  /** Looks hovered without the pointer, as while something is dragged onto it. */
  programmaticHover?: boolean;
}

const useStyles = defineStyles()({
  frame: {
    minWidth: 0,
    padding: 10,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
    boxShadow: "inset 0 0 0 2px transparent",
    transition: "background-color 0.1s",
    "&:hover": { background: "var(--list-hover-hover)" },
  },
  hovered: { "&, &:hover": { background: "var(--list-hover)" } },
  selected: chosenFrame,
});

/** The frame of a record in a grid. */
export function EntityItem({ selected, programmaticHover, className, ...frameProps }: EntityItemProps) {
  const { classes, cx } = useStyles();
  return (
    <div
      {...frameProps}
      className={cx(
        classes.frame,
        programmaticHover && classes.hovered,
        selected && classes.selected,
        className,
      )}
    />
  );
}

const useListStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 2, minWidth: 0 },
  buttons: { display: "flex", flexShrink: 0, alignItems: "center", gap: 2 },
  error: { flexShrink: 0, marginRight: 4, color: "var(--universal-danger)" },
});

export function List({ className, ...listProps }: ComponentPropsWithRef<"ul">) {
  const { classes, cx } = useListStyles();
  return <ul {...listProps} className={cx(classes.list, className)} />;
}

/** A row of a `List`. */
export function Item(props: PickerItemProps) {
  return <PickerItem {...props} />;
}

interface ItemMenuProps {
  onEdit?: () => void;
  showEditButton?: boolean;
  /** Opens the menu of everything else that can be done with the record. */
  onMenu?: (event: React.MouseEvent<HTMLButtonElement>) => void;
  displayError?: boolean;
  /** Shown while the pointer is on the mark of the error. */
  errorMessage?: string;
  children?: ReactNode;
}

/** The buttons at the end of a row. */
export function ItemMenu({
  onEdit,
  showEditButton = true,
  onMenu,
  displayError,
  errorMessage,
  children,
}: ItemMenuProps) {
  const { classes } = useListStyles();
  // A click on a button must not also select the row.
  const alone = <Event extends React.MouseEvent>(work: (event: Event) => void) => {
    return (event: Event) => {
      event.stopPropagation();
      work(event);
    };
  };
  return (
    <span className={classes.buttons}>
      {displayError && (
        <Tooltip title={errorMessage} describeChild>
          <CloudErrorIcon className={classes.error} aria-label="Synchronisation failed" />
        </Tooltip>
      )}
      {onEdit && showEditButton && (
        <IconButton size="small" color="regularLight" aria-label="Edit" onClick={alone(onEdit)}>
          <PencilIcon />
        </IconButton>
      )}
      {onMenu && (
        <IconButton size="small" color="regularLight" aria-label="More" onClick={alone(onMenu)}>
          <MoreIcon />
        </IconButton>
      )}
      {children}
    </span>
  );
}
