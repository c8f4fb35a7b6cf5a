import type { Dispatch } from "@reduxjs/toolkit";
import type { FocusEvent, MouseEvent } from "react";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { shell } from "../../base/desktop/shell.ts";
import type { TopBarAction } from "./system-buttons.tsx";

/** Pixels between the menu's button and the menu. */
const MENU_GAP = 6;

/** What a window's own buttons do. */
export function getSystemTopBarActions(dispatch: Dispatch): TopBarAction[] {
  const openMenu = ({ currentTarget }: MouseEvent) => {
    const { left, bottom } = currentTarget.getBoundingClientRect();
    void loadFromBridge(WINDOWS_MODULE).popUpMenu(left, bottom + MENU_GAP);
    dispatch(analytics("hamburgerButtonPressed"));
  };
  return [
    {
      actionType: "context-menu",
      buttonCallbacks: {
        onMouseDown(event) {
          // Keep the focus in the current field, which the menu's editing commands act on.
          event.preventDefault();
          openMenu(event);
        },
        onClick(event) {
          if (isByKeyboard(event)) openMenu(event);
        },
      },
    },
    {
      actionType: "minimize",
      buttonCallbacks: { onClick: () => void shell.setState("minimized"), onFocus: returnFocus },
    },
    {
      actionType: "maximize",
      buttonCallbacks: { onClick: toggleMaximized, onFocus: returnFocus },
    },
    { actionType: "close", buttonCallbacks: { onClick: () => void shell.closeWindow() } },
  ];
}

export function toggleMaximized(): void {
  const isMaximized = document.body.classList.contains("full-screen");
  void shell.setState(isMaximized ? "normal" : "maximized");
}

const isByKeyboard = (event: MouseEvent): boolean => event.detail === 0;

/** These buttons never keep the focus, so that the user can go on typing. */
const returnFocus = ({ relatedTarget }: FocusEvent) => (relatedTarget as HTMLElement | null)?.focus();
