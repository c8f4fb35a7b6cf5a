import type { Dispatch } from "@reduxjs/toolkit";
import type { FocusEvent, MouseEvent } from "react";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { shell } from "../../base/desktop/shell.ts";
import type { TopBarAction } from "./system-buttons.tsx";

/** What a window's own buttons do. */
export function getSystemTopBarActions(dispatch: Dispatch): TopBarAction[] {
  const openMenu = (x: number, y: number) => {
    void loadFromBridge(WINDOWS_MODULE).popUpMenu(x, y);
    dispatch(analytics("hamburgerButtonPressed"));
  };
  return [
    {
      actionType: "context-menu",
      buttonCallbacks: {
        onMouseDown(event) {
          // The field that has the focus keeps it: the menu's editing commands are meant for it.
          event.preventDefault();
          openMenu(event.clientX, event.clientY);
        },
        onClick(event) {
          if (!isByKeyboard(event)) return;
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          openMenu(left, bottom);
        },
      },
    },
    {
      actionType: "minimize",
      buttonCallbacks: { onClick: () => void shell.setState("minimized"), onFocus: returnFocus },
    },
    {
      actionType: "maximize",
      buttonCallbacks: {
        onClick() {
          const isMaximized = document.body.classList.contains("full-screen");
          void shell.setState(isMaximized ? "normal" : "maximized");
        },
        onFocus: returnFocus,
      },
    },
    { actionType: "close", buttonCallbacks: { onClick: () => void shell.closeWindow() } },
  ];
}

const isByKeyboard = (event: MouseEvent): boolean => event.detail === 0;

/** These never keep the focus: whoever had it goes on typing. */
const returnFocus = ({ relatedTarget }: FocusEvent) => (relatedTarget as HTMLElement | null)?.focus();
