/*
 * Adds a row's behaviour to the shared drawing of an entry: it turns DOM events into callbacks
 * that get the item.
 */
import { defineStyles } from "../../kit/define-styles.ts";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";
import { GridItemPresenter } from "./grid-item-presenter.tsx";
import { anchorAtPointer, type ItemProps, isOnButton } from "./item-props.ts";

interface BaseItemProps<Entity> extends ItemProps<Entity> {
  tabIndex?: number;
  /**
   * Called on focus as well as on click, so one press of the mouse can call it twice; it has to
   * bear repetition.
   */
  onClick?(item: Entity): void;
  onMenu?(anchor: MenuAnchor, item: Entity): void;
}

const useStyles = defineStyles()({ row: { borderRadius: "var(--corner-radius-medium)" } });

/** An entry as a row. */
export function BaseItem<Entity>({
  onClick,
  onDoubleClick,
  onMenu,
  className,
  ...props
}: BaseItemProps<Entity>) {
  const { classes, cx } = useStyles();
  // Read without being taken out of props, because the presenter needs them too.
  const { item, withoutContextMenu, endAdornment } = props;
  return (
    <GridItemPresenter
      {...props}
      // A row has room enough for it.
      alwaysShowEndAdornment={Boolean(endAdornment)}
      className={cx(classes.row, className)}
      onClick={() => onClick?.(item)}
      onFocus={() => onClick?.(item)}
      onDoubleClick={(event) => isOnButton(event) || onDoubleClick?.(item, event)}
      onContextMenu={(event) => {
        // Returning before preventDefault leaves the browser's usual handling of the event in
        // place.
        if (withoutContextMenu) return;
        event.preventDefault();
        onMenu?.(anchorAtPointer(event), item);
      }}
    />
  );
}
