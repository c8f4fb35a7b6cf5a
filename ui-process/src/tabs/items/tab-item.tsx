import { keyframes } from "@emotion/react";
import { type ReactNode, type RefObject, useContext, useEffect, useRef, useState } from "react";
import { terminalTabTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { CloseIcon } from "../../kit/icons/interface-icons.tsx";
import type { TooltipProps } from "../../kit/popups/tooltip.tsx";
import { scrollIntoViewIfNeeded } from "../../kit/scroll-into-view.ts";
import { ellipsis, focusRing, noDrag } from "../../kit/shared-rules.ts";
import { TabControl } from "../tab-control.tsx";
import { TabListContext } from "./tab-list-context.ts";
import { TabTooltip } from "./tab-shortcuts.tsx";
import { TitleEditor } from "./title-editor.tsx";

const MIDDLE_BUTTON = 1;
const { textColor, textColorSelected, backgroundColorHover, backgroundColorSelected } = terminalTabTokens;
const notified =
  "color-mix(in srgb, var(--multiplayer-accent-color, var(--universal-informative)) 25%, transparent)";
const blink = keyframes({ "50%": { background: "transparent" } });

/** In a strip so full that a tab has room for little but its name. The tab on screen stays wider. */
export const inNarrowTab = "@container tab (max-width: 99px)";

const useStyles = defineStyles<void, "icon" | "close">()((_theme, _parameters, classes) => ({
  tab: {
    position: "relative",
    display: "flex",
    alignItems: "center",
    gap: 6,
    minHeight: 34,
    padding: "0 7px",
    borderRadius: "var(--corner-radius-small-medium)",
    color: textColor.value,
    fontSize: 14,
    fontWeight: 500,
    userSelect: "none",
    transition: "background-color 0.1s, color 0.1s",
    ...noDrag,
    [inNarrowTab]: { gap: 4, padding: "0 5px" },
    "&:hover": { background: backgroundColorHover.value, color: textColorSelected.value },
    [`&:hover .${classes.close}`]: { opacity: 1 },
    [`&:hover .${classes.icon}, &:has(.${classes.close}:focus-visible) .${classes.icon}`]: { opacity: 0 },
  },
  selected: {
    background: backgroundColorSelected.value,
    color: textColorSelected.value,
    "&:hover": { background: backgroundColorSelected.value },
  },
  notified: { background: notified, animation: `${blink} 0.6s` },
  twoLines: { gap: 8, minHeight: 48, padding: "0 8px" },
  // The close button lies over the icon: there it stays under the pointer, however wide the next tab is.
  start: { position: "relative", display: "flex", flexShrink: 0 },
  icon: { display: "flex" },
  close: {
    position: "absolute",
    inset: 0,
    opacity: 0,
    "&:focus-visible": { opacity: 1 },
    "& svg": { width: 8, height: 8 },
  },
  texts: { display: "flex", flex: 1, flexDirection: "column", minWidth: 0 },
  title: {
    display: "block",
    padding: 0,
    border: "none",
    borderRadius: 4,
    background: "none",
    color: "inherit",
    cursor: "default",
    font: "inherit",
    lineHeight: "20px",
    textAlign: "left",
    ...ellipsis,
    "&:focus-visible": focusRing,
  },
}));

export interface TabItemProps {
  /** What the list's handlers are called with. */
  tabId: string;
  title: string;
  icon: ReactNode;
  subtitle?: ReactNode;
  isEditingTitle?: boolean;
  isSelected?: boolean;
  hasMultiplayerNotification?: boolean;
  shortcutIndex?: number;
  tooltipPlacement?: TooltipProps["placement"];
  /** Rendered at the end. */
  children?: ReactNode;
}

/** One entry of the tab strip, or of a workspace's list of terminals. */
export function TabItem({
  tabId,
  title,
  icon,
  subtitle,
  isEditingTitle = false,
  isSelected = false,
  hasMultiplayerNotification = false,
  shortcutIndex,
  tooltipPlacement,
  children,
}: TabItemProps) {
  const { classes, cx } = useStyles();
  const list = useContext(TabListContext);
  const handlers = list?.handlers;
  const element = useRef<HTMLDivElement>(null);
  const titleElement = useRef<HTMLButtonElement>(null);
  const [isTitleCut, setTitleCut] = useState(false);
  useScrollIntoView(element, isSelected || isEditingTitle || hasMultiplayerNotification);
  return (
    <TabTooltip
      title={isTitleCut ? title : undefined}
      shortcutIndex={shortcutIndex}
      placement={tooltipPlacement}
      isDisabled={!list || list.isScrolling || isSelected || isEditingTitle}
    >
      {/* biome-ignore lint/a11y: the keyboard uses the title button, whose click arrives here */}
      <div
        ref={element}
        className={cx(
          classes.tab,
          Boolean(subtitle) && classes.twoLines,
          hasMultiplayerNotification && classes.notified,
          isSelected && classes.selected,
        )}
        onPointerEnter={() => {
          const { scrollWidth = 0, clientWidth = 0 } = titleElement.current ?? {};
          setTitleCut(scrollWidth > clientWidth);
        }}
        onMouseDown={(event) => {
          event.preventDefault();
          if (event.button === MIDDLE_BUTTON) handlers?.onClose(tabId);
        }}
        // On Linux, releasing the middle button would paste into the terminal that has the focus.
        onMouseUp={(event) => event.button === MIDDLE_BUTTON && event.preventDefault()}
        onClick={() => handlers?.onActiveTabChange(tabId)}
        onDoubleClick={(event) => event.stopPropagation()}
        onContextMenu={(event) => {
          event.preventDefault();
          const anchorPosition = { top: event.clientY, left: event.clientX };
          handlers?.onContextMenu(tabId, { anchorReference: "anchorPosition", anchorPosition });
        }}
      >
        <span className={classes.start}>
          <span className={classes.icon}>{icon}</span>
          <TabControl label="close-tab" className={classes.close} onClick={() => handlers?.onClose(tabId)}>
            <CloseIcon />
          </TabControl>
        </span>
        <span className={classes.texts}>
          {isEditingTitle ? (
            <TitleEditor title={title} onDone={(text) => handlers?.onTitleChange(tabId, text)} />
          ) : (
            <button
              ref={titleElement}
              type="button"
              aria-current={isSelected ? "page" : undefined}
              className={classes.title}
            >
              {title}
            </button>
          )}
          {subtitle}
        </span>
        {!isEditingTitle && children}
      </div>
    </TabTooltip>
  );
}

function useScrollIntoView(element: RefObject<HTMLElement | null>, isWanted: boolean): void {
  useEffect(() => {
    if (isWanted) scrollIntoViewIfNeeded(element.current);
  }, [element, isWanted]);
}
