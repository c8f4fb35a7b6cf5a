/*
 * Adds a card's behaviour to the shared drawing of an entry. Click, focus and context menu each
 * report a selection, and the context menu then asks for a menu at the pointer.
 */
import type { MouseEvent } from "react";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";
import { GridItemPresenter } from "./grid-item-presenter.tsx";
import { anchorAtPointer, type ItemProps, isOnButton } from "./item-props.ts";

interface GridItemProps<Entity> extends ItemProps<Entity> {
  /**
   * The event comes only with a click, where held keys may matter; focus and context menu leave it
   * out.
   */
  onSelect?(item: Entity, event?: MouseEvent): void;
  onMenuClick?(anchor: MenuAnchor, item: Entity): void;
}

/** An entry as a card. */
export function GridItem<Entity>({ onSelect, onDoubleClick, onMenuClick, ...props }: GridItemProps<Entity>) {
  const { item, withoutContextMenu } = props;
  return (
    <GridItemPresenter
      {...props}
      onClick={(event) => onSelect?.(item, event)}
      onFocus={() => onSelect?.(item)}
      onDoubleClick={(event) => isOnButton(event) || onDoubleClick?.(item, event)}
      onContextMenu={(event) => {
        // Without a menu, the right button doesn't select the entry either.
        if (withoutContextMenu) return;
        event.preventDefault();
        onSelect?.(item);
        onMenuClick?.(anchorAtPointer(event), item);
      }}
    />
  );
}
