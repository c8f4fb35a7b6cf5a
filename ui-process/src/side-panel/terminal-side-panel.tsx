/*
 * Frames the tools beside a terminal: a row of tabs and, below it, the panel of the chosen screen.
 * The choice is kept in the store per window, so a click on a tab dispatches it and the panel
 * changes when the selector returns the new value. The frame also listens for the search shortcut
 * on behalf of whatever has focus inside it, and passes news of a saved snippet from the history
 * panel to the tabs.
 */
import { type KeyboardEvent, useState } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { openTerminalSearch } from "#shared/actions/terminal.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { type SidepanelScreen, setSidepanelTab, sidepanelScreenSelector } from "#shared/state/sidepanel.ts";
import { isSearchFocusedSelector } from "#shared/state/terminals-selectors.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { useSelectorWithWindowId } from "../base/window/use-selector-with-window-id.ts";
import { windowId } from "../base/window/window-identity.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { sidepanelScreenEvents } from "../sessions/session-workflows.ts";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { useWorkspaceAnalyticsProperties } from "../workspaces/workspace-context.tsx";
import { ProductivityPanel } from "./productivity/productivity-panel.tsx";
import { SidePanelTabs } from "./side-panel-tabs.tsx";

// The search is always loaded: what the user types right after its shortcut must not reach the shell.
const SnippetsPanel = loadOnFirstUse(
  async () => (await import("./snippets/snippets-panel.tsx")).SnippetsPanel,
);
/**
 * The modules export their components by name, so each loader picks the component out of the
 * imported module.
 */
const CommandsHistoryPanel = loadOnFirstUse(
  async () => (await import("./history/commands-history-panel.tsx")).CommandsHistoryPanel,
);
const TerminalThemesList = loadOnFirstUse(
  async () => (await import("./themes/terminal-themes-list.tsx")).TerminalThemesList,
);

interface TerminalSidePanelProps {
  mediator: TerminalMediator;
  colorScheme: ColorSchemeRecord;
  hideTabs?: readonly SidepanelScreen[];
  /**
   * Makes the whole panel inert, so that neither clicks nor focus reach it.
   */
  isUnderForm: boolean;
  /** Without a snippet, the form opens on a new one. */
  onEditSnippet: (snippet?: Snippet) => void;
}

const useStyles = defineStyles()({
  panel: { display: "flex", flex: 1, flexDirection: "column", minWidth: 0 },
});

/**
 * With Shift held the browser reports the letter as a capital, hence "F" in the second case and
 * "f" in the first. Ctrl+F without Shift does not match.
 */
const isSearchShortcut = ({ key, metaKey, ctrlKey, shiftKey }: KeyboardEvent) =>
  (metaKey && key === "f") || (ctrlKey && shiftKey && key === "F");

/** The tools beside a terminal: search, snippets, past commands and themes. */
export function TerminalSidePanel({
  mediator,
  colorScheme,
  hideTabs,
  isUnderForm,
  onEditSnippet,
}: TerminalSidePanelProps) {
  const { classes } = useStyles();
  const { dispatch, getState } = useStore<RootState>();
  const screen = useSelectorWithWindowId(sidepanelScreenSelector);
  const workspaceProperties = useWorkspaceAnalyticsProperties();
  // Set when the history panel saves a snippet and cleared when the tabs' animation ends, so that
  // the next save is again a change from false to true.
  const [wasSnippetSaved, setSnippetSaved] = useState(false);

  // Choosing the screen that is already open sends no analytics, but the tab is still set.
  function openScreen(chosen: SidepanelScreen): void {
    const { event, properties } = sidepanelScreenEvents[chosen];
    if (chosen !== screen) dispatch(analytics(event, { ...properties, ...workspaceProperties }));
    dispatch(setSidepanelTab({ screen: chosen, windowId: windowId() }));
  }

  // Attached to the capture phase, so it runs before the key handlers of the focused child, even
  // those that stop the event. The state is read at the moment of the key press, which spares the
  // panel a subscription. If the search already has focus, the shortcut is left alone.
  function searchByShortcut(event: KeyboardEvent): void {
    if (!isSearchShortcut(event) || isSearchFocusedSelector(getState(), windowId())) return;
    dispatch(openTerminalSearch({ windowId: windowId(), source: "Shortcut" }));
  }

  // Only the panel of the current screen is mounted. Switching away unmounts it, and component
  // state such as a selected or expanded row is lost.
  return (
    <aside
      aria-label="Terminal tools"
      inert={isUnderForm}
      className={classes.panel}
      onKeyDownCapture={searchByShortcut}
    >
      <SidePanelTabs
        screen={screen}
        hideTabs={hideTabs}
        wasSnippetSaved={wasSnippetSaved}
        onAnimationEnd={() => setSnippetSaved(false)}
        onChoose={openScreen}
      />
      {screen === "productivity" && <ProductivityPanel mediator={mediator} colorScheme={colorScheme} />}
      {screen === "snippets" && <SnippetsPanel mediator={mediator} onEdit={onEditSnippet} />}
      {screen === "history" && (
        <CommandsHistoryPanel mediator={mediator} onSnippetSaved={() => setSnippetSaved(true)} />
      )}
      {screen === "theme" && <TerminalThemesList colorScheme={colorScheme} />}
    </aside>
  );
}
