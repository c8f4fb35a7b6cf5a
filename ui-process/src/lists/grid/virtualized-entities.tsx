import {
  type MouseEvent,
  type Ref,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { ListLayout } from "#shared/state/layout.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { useForceUpdate } from "../../kit/hooks/small-hooks.ts";
import { useSize } from "../../kit/hooks/use-size.ts";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";
import { wholeListFocusRing } from "../../kit/shared-rules.ts";
import type { Modifiers } from "../selection/modifier-keys.ts";
import { Direction } from "../selection/selection-state.ts";
import { type DragBehaviour, EntitiesDndContext } from "./drag-and-drop.tsx";
import type { EntityLists, Entry, ListedEntity } from "./entity-lists.ts";
import { type CellActions, GridCell, itemOf } from "./grid-cell.tsx";
import { GridGeometry } from "./grid-geometry.ts";
import { commandOfKey, type GridCommand } from "./grid-keys.ts";
import { GridSelection, isRecord } from "./grid-selection.ts";
import { SelectionZone } from "./selection-zone.tsx";
import { useGridFocus } from "./use-grid-focus.ts";
import { useGridInput } from "./use-grid-input.ts";
import { useRowsInView } from "./use-rows-in-view.ts";

export interface EntitiesLayoutHandle {
  /** Leaves nothing selected but the entry whose form is open. */
  resetSelection(): void;
  /** Takes the focus, and begins at the first entry. */
  enter(event: Modifiers): void;
}

/** How the screen around a grid stands. */
interface LayoutSourceProps {
  onScreen: boolean;
  disableLayoutAutoFocus?: boolean;
  /** Keeps the cards where they are while a panel slides. */
  disableLayoutResize?: boolean;
  /** A form is open: selecting one entry edits it. */
  editingOnClickMode?: boolean;
}

/** The handlers get records only: a `FakeEntityLayoutElement` answers the user itself. */
export interface VirtualizedEntitiesProps<Entity extends ListedEntity> {
  ref?: Ref<EntitiesLayoutHandle>;
  entitiesLists: EntityLists<Entity>;
  layout: ListLayout;
  layoutSourceProps: LayoutSourceProps;
  /** Without it a press only clicks, and begins no rubber band. */
  multiselect?: boolean;
  disableDragAndDrop?: boolean;
  disableGridLayout?: boolean;
  withoutContextMenu?: boolean;
  /** The entry whose form is open. It becomes the selection. */
  forcedSelectedItem?: ListedEntity | null;
  /** A hook that gives the forced entry as it is being typed. Only that entry's cell calls it. */
  useEditedEntity?(stored: Entity): Entity;
  currentScreenForAnalytics?: string;
  /** Gets nothing while none or several are selected, and a key event when the keyboard has chosen. */
  onSelect?(entity: Entity | undefined, event?: KeyboardEvent): void;
  onClickAway?(): void;
  onEnter?(entities: Entity[], event: KeyboardEvent): void;
  onDoubleClick?(entity: Entity, event: MouseEvent): void;
  onMenu?(anchor: MenuAnchor, entities: Entity[]): void;
  /** By an entry's edit button, by the key E, or by selecting it while a form is open. */
  onEdit?(entity: Entity): void;
  /** By the Delete key. */
  onDelete?(entities: Entity[]): void;
  onTabPressed?(): void;
  getItemDragBehaviour?(entity: Entity, isDragging: boolean, isDragged: boolean): DragBehaviour;
  onDragStart?(entities: Entity[]): void;
  onDrop?(drop: { over: Entity; dropped: Entity[] }): void;
}

const useStyles = defineStyles()({
  scroller: {
    flex: 1,
    height: "100%",
    minHeight: 0,
    overflowX: "hidden",
    overflowY: "scroll",
    scrollbarGutter: "stable",
    outline: "none",
    "&:focus-visible:not([aria-activedescendant])": wholeListFocusRing,
    // While nothing has the focus, the browser scrolls what was clicked last, even on a hidden screen.
    "[inert] &": { overflowY: "hidden" },
  },
  title: {
    position: "absolute",
    paddingTop: 18,
    color: "var(--text-primary)",
    fontSize: 14,
    fontWeight: 700,
    lineHeight: "20px",
  },
});

/** Keeps the last value from before `isHeld` became true. */
function useHeld<Value>(value: Value, isHeld: boolean): Value {
  const held = useRef(value);
  if (!isHeld) held.current = value;
  return held.current;
}

/** The records of a screen as cards or rows, of which only those in view are drawn. */
export function VirtualizedEntitiesLayout<Entity extends ListedEntity>(
  props: VirtualizedEntitiesProps<Entity>,
) {
  const { classes } = useStyles();
  const { layoutSourceProps, getItemDragBehaviour, multiselect = true } = props;
  const { onScreen, disableLayoutAutoFocus, disableLayoutResize = false } = layoutSourceProps;
  const layout = props.disableGridLayout ? "list" : props.layout;
  const hasDragging = !props.disableDragAndDrop && getItemDragBehaviour !== undefined;
  const forcedPath = props.forcedSelectedItem?.entityLocalPath;
  const gridId = useId();
  const redraw = useForceUpdate();
  const dispatch = useDispatch();
  const [isBandActive, setBandActive] = useState(false);
  const [dragged, setDragged] = useState<ReadonlySet<Entity>>();

  // Nothing moves away under the pointer: what a sync brings during a gesture is shown after it.
  const lists = useHeld(props.entitiesLists, isBandActive || dragged !== undefined);
  const { sizeObserverRef: scroller, contentWidth, height } = useSize();
  const [width, setWidth] = useState(0);
  if (contentWidth !== width && (width === 0 || (onScreen && !disableLayoutResize))) setWidth(contentWidth);
  const geometry = useMemo(() => new GridGeometry(lists, layout, width), [lists, layout, width]);

  const [selection] = useState(() => new GridSelection(geometry));
  selection.show(geometry, forcedPath);

  const { rowsInView, totalHeight, reveal, onScroll } = useRowsInView(scroller, height, geometry);

  const revealCursor = () => {
    const { cursor } = selection;
    const row = cursor === undefined ? undefined : geometry.indexToPosition(cursor)?.row;
    // With the first row comes its title.
    if (row !== undefined) reveal(row === 1 ? 0 : row);
  };
  // Until the grid is measured, no scroll position would be right.
  const isForcedAtCursor =
    height > 0 && forcedPath && lists.at(selection.cursor ?? -1)?.entityLocalPath === forcedPath;
  useLayoutEffect(() => {
    if (isForcedAtCursor) revealCursor();
  }, [isForcedAtCursor, forcedPath, geometry.columns, layout]);

  const selectedRecords = () => selection.selectedItems().filter(isRecord);
  const reportedCount = useRef(0);
  const report = (event?: KeyboardEvent) => {
    redraw();
    const selected = selection.selectedItems();
    const single = selected.length === 1 ? selected[0] : undefined;
    if (selected.length > 1 && reportedCount.current <= 1) {
      dispatch(analytics("multipleEntitiesSelected", { screen: props.currentScreenForAnalytics }));
    }
    reportedCount.current = selected.length;
    if (single && !isRecord(single)) return single.onSelect(event);
    props.onSelect?.(single, event);
    if (selected.length === 0) props.onClickAway?.();
    if (single && layoutSourceProps.editingOnClickMode) props.onEdit?.(single);
  };
  // Whoever keeps the selected record must hear that a search or a removal has taken it.
  useLayoutEffect(() => {
    if (reportedCount.current !== 1 || selection.selectedItems().length > 0) return;
    reportedCount.current = 0;
    props.onSelect?.(undefined);
  }, [lists]);

  const run = (command: GridCommand, event: KeyboardEvent) => {
    switch (command) {
      case "tab":
        return props.onTabPressed?.();
      case "delete":
        return selectedRecords().length > 0 && props.onDelete?.(selectedRecords());
      case "enter":
      case "edit": {
        const selected = selection.selectedItems();
        const single = selected.length === 1 ? selected[0] : undefined;
        if (command === "edit") return single && isRecord(single) && props.onEdit?.(single);
        if (single && !isRecord(single)) return single.onEnter();
        return selected.length > 0 && props.onEnter?.(selected.filter(isRecord), event);
      }
      case "selectAll":
      case "undo":
      case "redo":
      case "clear":
        selection[command]();
        break;
      case "space":
        selection.space(event);
        break;
      default:
        selection.arrow(command, event);
        revealCursor();
    }
    report(event);
  };
  const handleKey = (event: KeyboardEvent) => {
    const command = commandOfKey(event);
    if (!command || dragged || (command === "tab" && !props.onTabPressed)) return false;
    event.preventDefault();
    run(command, event);
    return true;
  };
  useGridInput(scroller, onScreen, layoutSourceProps.editingOnClickMode ?? false, {
    handleKey,
    selectAll() {
      selection.selectAll();
      report();
    },
  });
  useGridFocus(scroller, onScreen && !disableLayoutAutoFocus);
  useImperativeHandle(
    props.ref,
    () => ({
      resetSelection() {
        selection.reset();
        redraw();
      },
      enter(event) {
        scroller.current?.focus({ preventScroll: true });
        selection.reset();
        selection.arrow(Direction.Down, event);
        revealCursor();
        report(event instanceof KeyboardEvent ? event : undefined);
      },
    }),
    [selection, scroller, redraw, lists],
  );

  const firstClicked = useRef<Element | null>(null);
  const actions = useStableActions({
    open(index, event) {
      // The first click can take a new record's card away. The second then hits a card that the user did not mean.
      if (firstClicked.current?.isConnected && firstClicked.current !== event.currentTarget) return;
      const entry = lists.at(index)!;
      if (isRecord(entry)) props.onDoubleClick?.(entry, event);
      else entry.onDoubleClick();
    },
    openMenu(index, anchor) {
      selection.include(index);
      redraw();
      props.onMenu?.(anchor, selectedRecords());
    },
    edit(index) {
      // The arrow keys lead on to the next record's form.
      scroller.current?.focus({ preventScroll: true });
      props.onEdit?.(lists.at(index) as Entity);
    },
  });

  const behaviourOf = (entry: Entry<Entity> | undefined): DragBehaviour =>
    hasDragging && entry && isRecord(entry)
      ? getItemDragBehaviour(entry, dragged !== undefined, dragged?.has(entry) ?? false)
      : undefined;

  const { cursor } = selection;
  const cells = rowsInView.flatMap(({ row, top }) =>
    Array.from({ length: geometry.columns }, (_, column) => {
      const cell = geometry.positionToData({ row, column });
      const left = geometry.leftMargin + column * geometry.cellSize.width;
      if (cell?.type !== "item") {
        return (
          cell && (
            <h2 key={cell.name} className={classes.title} style={{ left, top }}>
              {cell.name}
            </h2>
          )
        );
      }
      const { list, item, index } = cell;
      return (
        <GridCell
          key={`${list.listName}/${item.entityLocalPath}`}
          id={`${gridId}-${index}`}
          {...{ layout, list, index, left, top, actions }}
          entry={item}
          width={geometry.cardWidth}
          selected={selection.isSelected(index)}
          hasCursor={index === cursor}
          isEditable={props.onEdit !== undefined}
          withoutContextMenu={props.withoutContextMenu ?? false}
          dragBehaviour={behaviourOf(item)}
          useEditedEntity={item.entityLocalPath === forcedPath ? props.useEditedEntity : undefined}
        />
      );
    }),
  );

  const grid = (
    <div
      ref={scroller}
      role="listbox"
      tabIndex={0}
      aria-label={props.currentScreenForAnalytics}
      aria-multiselectable={multiselect}
      aria-activedescendant={cursor === undefined ? undefined : `${gridId}-${cursor}`}
      className={classes.scroller}
      onScroll={onScroll}
      // A form around the grid keeps this key from the document, where the grid gets the others.
      onKeyDown={(event) => {
        const isForGrid = event.key === "Enter" && event.target === event.currentTarget;
        if (isForGrid && handleKey(event.nativeEvent)) event.stopPropagation();
      }}
      onMouseDownCapture={({ detail, target }) => {
        if (detail === 1) firstClicked.current = (target as Element).closest("[role=option]");
      }}
    >
      <SelectionZone
        style={{ height: totalHeight }}
        multiselect={multiselect}
        leftMargin={geometry.leftMargin}
        canDrag={(point) => behaviourOf(lists.at(geometry.pointToIndex(point) ?? -1)) === "draggable"}
        onPress={(point, event) => {
          selection.press(point, event);
          report();
        }}
        onBandStart={(point, event) => {
          selection.press(point, event);
          setBandActive(true);
        }}
        onBandMove={(point) => {
          selection.stretchBand(point);
          redraw();
        }}
        onBandEnd={() => {
          selection.endBand();
          setBandActive(false);
          report();
        }}
      >
        {cells}
      </SelectionZone>
    </div>
  );

  if (!hasDragging) return grid;
  return (
    <EntitiesDndContext
      shouldSnapToCenter={layout === "list"}
      isDraggingMultipleItems={dragged !== undefined && dragged.size > 1}
      cellIdToData={(id) => {
        const cell = geometry.indexToCell(Number(id));
        return cell && itemOf(cell.item, cell.list);
      }}
      onDragStart={(id) => {
        selection.include(Number(id));
        const movable = selectedRecords().filter((entity) => behaviourOf(entity) === "draggable");
        setDragged(new Set(movable));
        props.onDragStart?.(movable);
      }}
      onDrop={(overId) => {
        setDragged(undefined);
        if (overId && dragged)
          props.onDrop?.({ over: lists.at(Number(overId)) as Entity, dropped: [...dragged] });
      }}
    >
      {grid}
    </EntitiesDndContext>
  );
}

function useStableActions(actions: CellActions): CellActions {
  const latest = useRef(actions);
  latest.current = actions;
  return useMemo(
    () => ({
      open: (index, event) => latest.current.open(index, event),
      openMenu: (index, anchor) => latest.current.openMenu(index, anchor),
      edit: (index) => latest.current.edit(index),
    }),
    [],
  );
}
