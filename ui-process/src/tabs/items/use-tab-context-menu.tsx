import type { Dispatch } from "@reduxjs/toolkit";
import { useCallback, useEffect, useState } from "react";
import { shallowEqual, useDispatch, useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { closeTerminal, reconnectTab } from "#shared/actions/terminal.ts";
import { getWorkspaceAnalyticsProperties } from "#shared/analytics/connection-properties.ts";
import { closeTab, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isNewTab, isTerminalTab, type TabRecord } from "#shared/state/tab-record.ts";
import { showSplitViewHint, startTabTitleEditing } from "#shared/state/tabs.ts";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import {
  selectTabById,
  selectTerminalsByTab,
  selectWorkspaceByTab,
} from "#shared/state/terminals-selectors.ts";
import {
  CloseIcon,
  DuplicateIcon,
  NewWindowIcon,
  PencilIcon,
  ReconnectIcon,
} from "../../kit/icons/interface-icons.tsx";
import { ContextMenu } from "../../kit/menus/context-menu.tsx";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { useSharingMenuItem } from "../../sharing/use-sharing-menu-item.tsx";
import { connectionProcessFromTerminals } from "../../terminal/tab-status/tab-connection-status.ts";
import { duplicateTab, focusActiveTerminal } from "../tab-actions.ts";
import { SplitViewIcon } from "../tab-icons.ts";
import { selectSharingProcess } from "./terminal-tab-item.tsx";

interface OpenMenu {
  /** Of a tab, or of a terminal in a workspace's list. */
  id: string;
  anchor: MenuAnchor;
}

/** The menu of the strip's tabs; with `workspaceTabId`, that of the terminals in the list of that tab's workspace. */
export function useTabContextMenu(workspaceTabId?: string) {
  const store = useStore<RootState>();
  const [opened, setOpened] = useState<OpenMenu>();
  const onOpenMenu = useCallback(
    (id: string, anchor: MenuAnchor) => {
      const state = store.getState();
      const workspace = selectWorkspaceByTab(state, selectTabById(state, workspaceTabId ?? id));
      store.dispatch(analytics("tabContextMenuOpened", getWorkspaceAnalyticsProperties(workspace)));
      setOpened({ id, anchor });
    },
    [store, workspaceTabId],
  );
  const menu = opened && (
    <TabMenu
      key={opened.id}
      {...opened}
      workspaceTabId={workspaceTabId}
      onClose={() => setOpened(undefined)}
    />
  );
  return { onOpenMenu, menu };
}

function TabMenu({
  id,
  anchor,
  workspaceTabId,
  onClose,
}: OpenMenu & { workspaceTabId?: string; onClose: () => void }) {
  const dispatch = useDispatch();
  const subject = useSelector((state: RootState) => selectSubject(state, id, workspaceTabId), shallowEqual);
  useEffect(() => {
    if (!subject) onClose();
  }, [subject, onClose]);
  // The tab on screen may have changed while the menu held the keyboard.
  useEffect(() => () => void queueMicrotask(() => dispatch(focusActiveTerminal())), [dispatch]);
  const sharingItem = useSharingMenuItem(subject?.isInList ? undefined : subject?.terminal);
  if (!subject) return null;
  return (
    <ContextMenu
      {...anchor}
      open
      autoClose
      menuItems={getMenuItems(subject, sharingItem, dispatch)}
      onClose={onClose}
    />
  );
}

/** What a menu is about. */
interface Subject {
  tab: TabRecord;
  /** None for a workspace tab. */
  terminal: TerminalRecord | undefined;
  isInList: boolean;
  hasFailed: boolean;
  isShared: boolean;
}

function selectSubject(
  state: RootState,
  id: string,
  workspaceTabId: string | undefined,
): Subject | undefined {
  const isInList = workspaceTabId !== undefined;
  const tab = selectTabById(state, workspaceTabId ?? id);
  const terminals = selectTerminalsByTab(state, tab).filter((terminal) => !isInList || terminal.id === id);
  if (!tab || (isInList && terminals.length === 0)) return undefined;
  return {
    tab,
    terminal: isInList || isTerminalTab(tab) ? terminals[0] : undefined,
    isInList,
    hasFailed: connectionProcessFromTerminals(terminals) === "error",
    isShared: selectSharingProcess(state, terminals) !== undefined,
  };
}

function getMenuItems(
  { tab, terminal, isInList, hasFailed, isShared }: Subject,
  sharingItem: MenuItemRecord,
  dispatch: Dispatch,
): MenuItemRecord[] {
  const tabId = tab.id;
  const listedId = isInList ? terminal?.id : undefined;
  const close = {
    name: "Close",
    icon: <CloseIcon style={{ scale: 0.75 }} />,
    handler: () => dispatch(listedId ? closeTerminal(listedId) : closeTab(tabId)),
  };
  if (isNewTab(tab) || terminal?.connectionProtocol === "stream") return [close];

  const connectionOrigin = "Reconnect Context";
  const duplicate = (newWindow: boolean) => () =>
    dispatch(duplicateTab({ tabId, workspaceTerminalId: listedId, newWindow }));
  const isConnected = terminal?.connectionProcess === "succeeded";
  return [
    {
      name: "Reconnect",
      icon: <ReconnectIcon />,
      visible: hasFailed,
      handler: () =>
        dispatch(
          listedId
            ? reconnectTerminal({ terminalId: listedId, connectionOrigin })
            : reconnectTab({ tabId, connectionOrigin }),
        ),
    },
    {
      name: "Duplicate",
      icon: <DuplicateIcon />,
      visible: terminal !== undefined,
      handler: duplicate(false),
    },
    {
      name: "Duplicate in a new window",
      icon: <NewWindowIcon />,
      visible: terminal !== undefined,
      handler: duplicate(true),
    },
    sharingItem,
    {
      name: "Rename",
      icon: <PencilIcon />,
      handler: () =>
        dispatch(
          listedId
            ? updateTerminal({ id: listedId, changes: { isEditingTitle: true } })
            : startTabTitleEditing({ tabId }),
        ),
    },
    {
      name: "Split horizontally",
      icon: <SplitViewIcon />,
      visible: isTerminalTab(tab) && isConnected && !tab.showSplitViewHint && !isShared,
      handler() {
        dispatch(openTab(tabId));
        dispatch(showSplitViewHint(tabId));
        dispatch(analytics("splitViewButtonPressed"));
      },
    },
    close,
  ];
}
