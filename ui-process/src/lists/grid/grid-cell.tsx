import { type MouseEvent, memo } from "react";
import type { ListLayout } from "#shared/state/layout.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";
import { BaseItem } from "../items/base-item.tsx";
import { GridItem } from "../items/grid-item.tsx";
import type { ItemProps } from "../items/item-props.ts";
import { type DragBehaviour, DraggableItem, DroppableItem } from "./drag-and-drop.tsx";
import type { EntityList, Entry } from "./entity-lists.ts";
import { isRecord } from "./grid-selection.ts";

/** Stays the same object while the grid lives, or every cell would be drawn again with the grid. */
export interface CellActions {
  open(index: number, event: MouseEvent): void;
  openMenu(index: number, anchor: MenuAnchor): void;
  edit(index: number): void;
}

interface GridCellProps<Entity> {
  id: string;
  layout: ListLayout;
  list: EntityList<Entity>;
  entry: Entry<Entity>;
  index: number;
  left: number;
  top: number;
  width: number;
  selected: boolean;
  hasCursor: boolean;
  isEditable: boolean;
  withoutContextMenu: boolean;
  dragBehaviour: DragBehaviour;
  actions: CellActions;
  /** Only for the entry whose form is open. */
  useEditedEntity?(stored: Entity): Entity;
}

const useStyles = defineStyles()({
  cell: { position: "absolute" },
  // Shows where the keyboard is, when the selection doesn't.
  cursor: { '[role="listbox"]:focus &': { boxShadow: "inset 0 0 0 2px var(--blue-a50)" } },
});

/** The entry and the presenter that an item is drawn from. A placeholder brings its own. */
export function itemOf<Entity>(entry: Entry<Entity>, list: EntityList<Entity>): ItemProps<unknown> {
  if (isRecord(entry)) return { item: entry, presenter: list.presenter, ...list.injector?.(entry) };
  const { entity, presenter, endAdornment, isSelected } = entry;
  return { item: entity, presenter, endAdornment, withoutContextMenu: true, selected: isSelected };
}

function Cell<Entity>(props: GridCellProps<Entity>) {
  const { classes } = useStyles();
  const { index, entry, left, top, width, dragBehaviour, useEditedEntity } = props;
  const draw = (programmaticHover = false) =>
    useEditedEntity && isRecord(entry) ? (
      <EditedItem {...props} entry={entry} useEditedEntity={useEditedEntity} {...{ programmaticHover }} />
    ) : (
      <CellItem {...props} programmaticHover={programmaticHover} />
    );
  return (
    <div className={classes.cell} style={{ left, top, width }}>
      {dragBehaviour === "droppable" && <DroppableItem id={String(index)}>{draw}</DroppableItem>}
      {dragBehaviour === "draggable" && <DraggableItem id={String(index)}>{draw()}</DraggableItem>}
      {!dragBehaviour && draw()}
    </div>
  );
}

export const GridCell = memo(Cell) as typeof Cell;

type CellItemProps<Entity> = GridCellProps<Entity> & { programmaticHover: boolean };

/** Reads what is being typed by itself, so that a keystroke in a form draws no other cell. */
function EditedItem<Entity>({
  useEditedEntity,
  entry,
  ...props
}: CellItemProps<Entity> & { entry: Entity; useEditedEntity(stored: Entity): Entity }) {
  return <CellItem {...props} entry={useEditedEntity(entry)} />;
}

function CellItem<Entity>(props: CellItemProps<Entity>) {
  const { classes } = useStyles();
  const { id, index, actions, programmaticHover } = props;
  const own = itemOf(props.entry, props.list);
  const selected = props.selected || own.selected;
  const common: ItemProps<unknown> = {
    ...own,
    id,
    selected,
    programmaticHover,
    className: props.hasCursor && !selected ? classes.cursor : undefined,
    withoutContextMenu: props.withoutContextMenu || own.withoutContextMenu,
    onEdit: props.isEditable ? () => actions.edit(index) : undefined,
    onDoubleClick: (_, event) => actions.open(index, event),
  };
  const openMenu = (anchor: MenuAnchor) => actions.openMenu(index, anchor);
  return props.layout === "grid" ? (
    <GridItem {...common} onMenuClick={openMenu} />
  ) : (
    <BaseItem {...common} onMenu={openMenu} />
  );
}
