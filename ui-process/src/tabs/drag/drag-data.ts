import type { DragEndEvent } from "@dnd-kit/core";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";

/** What a tab of the strip, a terminal of a focus view's list or a pane carries while it is dragged. */
export interface DragItem {
  group: "horizontal" | "workspace" | "pane";
  title: string;
  terminals: readonly TerminalRecord[];
  customIcon?: string;
}

/** One side of a terminal, where a dropped terminal becomes a pane. */
export interface SplitDropArea {
  kind: "splitDropArea";
  tabId: string;
  terminalId: string;
  layout: "horizontal" | "vertical";
  position: "start" | "end";
  accepts(item: DragItem): boolean;
}

/** The room around and after the items of the strip, or of a focus view's list. */
export const TAB_STRIP_AREA_ID = "tab-strip";
export const TERMINAL_LIST_AREA_ID = "terminal-list";

export const getPaneDragId = (terminalId: string) => `pane/${terminalId}`;

export const isDragItem = (data: object | undefined): data is DragItem =>
  data !== undefined && "group" in data;

export const isSplitDropArea = (data: object | undefined): data is SplitDropArea =>
  data !== undefined && "kind" in data && data.kind === "splitDropArea";

export const getOnlyTerminal = ({ terminals }: DragItem): TerminalRecord | undefined =>
  terminals.length === 1 ? terminals[0] : undefined;

/** What is dragged over what. */
export interface DragDetails {
  activeId: string;
  active: DragItem;
  /** None for an item with several terminals, or with none. */
  activeTerminal: TerminalRecord | undefined;
  overId: string;
  /** The group whose item or free area the pointer is over. */
  overGroup: DragItem["group"] | undefined;
  overArea: SplitDropArea | undefined;
}

const groupsOfAreas: Record<string, DragItem["group"]> = {
  [TAB_STRIP_AREA_ID]: "horizontal",
  [TERMINAL_LIST_AREA_ID]: "workspace",
};

export function getDragEventDetails({
  active,
  over,
}: Pick<DragEndEvent, "active" | "over">): DragDetails | undefined {
  const item = active.data.current;
  if (!over || !isDragItem(item)) return undefined;
  const target = over.data.current;
  return {
    activeId: String(active.id),
    active: item,
    activeTerminal: getOnlyTerminal(item),
    overId: String(over.id),
    overGroup: isDragItem(target) ? target.group : groupsOfAreas[over.id],
    overArea: isSplitDropArea(target) ? target : undefined,
  };
}
