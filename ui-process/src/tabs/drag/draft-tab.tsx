import { useDndMonitor } from "@dnd-kit/core";
import { useLayoutEffect, useRef, useState } from "react";
import { useStore } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { terminalTabTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { TerminalTabItem } from "../items/terminal-tab-item.tsx";
import { type DragItem, getDragEventDetails } from "./drag-data.ts";
import { type DropStrategy, pickDropStrategy, selectDropSurroundings } from "./drop-strategy.ts";

/** A terminal that is dragged over a list from elsewhere, and the place that it would take there. */
interface Draft {
  item: DragItem;
  index: number;
}

/** The draft of the strip ("horizontal") or of a focus view's list ("workspace"). */
export function useDraft(group: "horizontal" | "workspace"): Draft | undefined {
  const store = useStore<RootState>();
  const [draft, setDraft] = useState<Draft>();
  const clear = () => setDraft(undefined);
  useDndMonitor({
    onDragOver(event) {
      const details = getDragEventDetails(event);
      if (details?.overGroup !== group) return clear();
      const index = getNewItemIndex(
        pickDropStrategy(details, selectDropSurroundings(store.getState(), windowId())),
      );
      setDraft(index === undefined ? undefined : { item: details.active, index });
    },
    onDragEnd: clear,
    onDragCancel: clear,
  });
  return draft;
}

function getNewItemIndex(drop: DropStrategy | undefined): number | undefined {
  if (drop?.strategy === "moveTerminalToNewTab") return drop.payload.newTabIndex;
  return drop?.strategy === "splitTerminal" ? drop.payload.workspaceTabOrderTargetIndex : undefined;
}

const useStyles = defineStyles()({
  draft: {
    flexShrink: 0,
    borderRadius: "var(--corner-radius-small-medium)",
    outline: `1px dashed ${terminalTabTokens.textColor.value}`,
    outlineOffset: -1,
    listStyle: "none",
    opacity: 0.7,
  },
});

/** Comes last in its list, so that no item changes its measured place, and is drawn in the room that the items make. */
export function DraftTab({ draft, className }: { draft: Draft; className?: string }) {
  const { classes, cx } = useStyles();
  const element = useRef<HTMLLIElement>(null);
  useLayoutEffect(() => {
    const own = element.current!;
    const place = (own.parentElement!.children[draft.index] ?? own) as HTMLElement;
    own.style.translate = `${place.offsetLeft - own.offsetLeft}px ${place.offsetTop - own.offsetTop}px`;
  });
  return (
    <li ref={element} inert data-draft className={cx(classes.draft, className)}>
      <DraggedItemPreview item={draft.item} />
    </li>
  );
}

export function DraggedItemPreview({ item: { title, terminals, customIcon } }: { item: DragItem }) {
  return <TerminalTabItem tabId="" title={title} terminals={terminals} customIcon={customIcon} isDetached />;
}
