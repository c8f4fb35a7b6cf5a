import { type ReactNode, useEffect, useState } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import type { Snippet } from "#shared/records/snippet.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { type SidepanelScreen, sidepanelWidthSelector } from "#shared/state/sidepanel.ts";
import { closeTerminalSearch } from "#shared/state/terminal-search.ts";
import { isSearchFocusedSelector, selectTerminalIdsFromTab } from "#shared/state/terminals-selectors.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { useSelectorWithWindowId } from "../base/window/use-selector-with-window-id.ts";
import { windowId } from "../base/window/window-identity.ts";
import { sidePanelTerminalClasses } from "../kit/colors/side-panel-colors.ts";
import { themeColors, useThemeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { listenToActions } from "../kit/hooks/listen-to-actions.ts";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { openTerminalNewIdentityForm } from "./side-panel-actions.ts";
import { terminalLook } from "./terminal-look.ts";
import { TerminalSidePanel } from "./terminal-side-panel.tsx";

const SidePanelSnippetForm = loadOnFirstUse(
  async () => (await import("./forms/side-panel-snippet-form.tsx")).SidePanelSnippetForm,
);
const TerminalNewIdentityForm = loadOnFirstUse(
  async () => (await import("./forms/terminal-new-identity-form.tsx")).TerminalNewIdentityForm,
);

interface WithSidePanelProps {
  /** The terminal that the panel works on. In a split view it comes a moment after its pane. */
  mediator: TerminalMediator | undefined;
  tabId: string;
  scheme: ColorSchemeRecord | undefined;
  onScreen: boolean;
  /** A connection flow lies over terminal and panel. */
  isCovered: boolean;
  hideTabs?: readonly SidepanelScreen[];
  /** The terminal, or the panes of a split view. */
  children: ReactNode;
}

/** A form over the panel. It stays while it slides out. */
interface PanelForm {
  id: string;
  editedSnippet?: Snippet;
  isOpen: boolean;
}

const useStyles = defineStyles()({
  frame: { position: "relative", display: "flex", height: "100%" },
  terminal: { position: "relative", flex: 1, minWidth: 0 },
  panel: { display: "flex", flexShrink: 0 },
  divided: { boxShadow: `inset 1px 0 ${themeColors.uiColorA10}` },
  // The panel keeps its room, so that the shell begins with the size that it will have.
  covered: { visibility: "hidden" },
});

/** Puts the side panel and its forms at the right of a terminal, which takes the room that is left. */
export function WithSidePanel({
  mediator,
  tabId,
  scheme,
  onScreen,
  isCovered,
  hideTabs,
  children,
}: WithSidePanelProps) {
  const { classes, cx } = useStyles();
  const { terminalColors } = useThemeColors(scheme);
  const width = useSelector(sidepanelWidthSelector);
  const focusTerminal = () => mediator?.terminalApi.focus();
  const snippetForm = usePanelForm(focusTerminal);
  const identityForm = usePanelForm(focusTerminal);
  useNewIdentityRequests(tabId, () => identityForm.open());
  useSearchClosedUnderFlow(onScreen && isCovered);

  const colors = cx(terminalColors, sidePanelTerminalClasses.main, terminalLook);
  return (
    <div className={classes.frame}>
      <div className={classes.terminal}>{children}</div>
      <div
        className={cx(colors, classes.panel, width > 0 && classes.divided, isCovered && classes.covered)}
        style={{ width }}
      >
        {onScreen && width > 0 && mediator && scheme && (
          <TerminalSidePanel
            mediator={mediator}
            colorScheme={scheme}
            hideTabs={hideTabs}
            isUnderForm={snippetForm.isOpen || identityForm.isOpen}
            onEditSnippet={snippetForm.open}
          />
        )}
        {snippetForm.id && (
          <SidePanelSnippetForm
            key={snippetForm.id}
            isOpen={snippetForm.isOpen}
            isHidden={width === 0 || identityForm.isOpen}
            editedSnippet={snippetForm.editedSnippet}
            onDismiss={snippetForm.dismiss}
          />
        )}
        {identityForm.id && (
          <TerminalNewIdentityForm
            key={identityForm.id}
            isOpen={identityForm.isOpen}
            onDismiss={identityForm.dismiss}
          />
        )}
      </div>
    </div>
  );
}

function usePanelForm(onDismissed: () => void) {
  const [form, setForm] = useState<PanelForm>({ id: "", isOpen: false });
  return {
    ...form,
    /** A form that is open stays as it is: what was typed there is not lost to a second one. */
    open: (editedSnippet?: Snippet) =>
      setForm((shown) => (shown.isOpen ? shown : { id: crypto.randomUUID(), editedSnippet, isOpen: true })),
    dismiss() {
      setForm((shown) => ({ ...shown, isOpen: false }));
      onDismissed();
    },
  };
}

function useNewIdentityRequests(tabId: string, open: () => void): void {
  const runner = useWorkflows();
  const store = useStore<RootState>();
  useEffect(
    () =>
      listenToActions<{ terminalId: string }>(runner, openTerminalNewIdentityForm.type, ({ payload }) => {
        if (payload && selectTerminalIdsFromTab(store.getState(), tabId).includes(payload.terminalId)) open();
      }),
    [runner, store, tabId],
  );
}

/** Left open behind a connection flow, the search would take the keyboard as soon as the flow has gone. */
function useSearchClosedUnderFlow(isUnderFlow: boolean): void {
  const dispatch = useDispatch();
  const isMisplaced = useSelectorWithWindowId(isSearchFocusedSelector) && isUnderFlow;
  useEffect(() => {
    if (isMisplaced) dispatch(closeTerminalSearch(windowId()));
  }, [isMisplaced, dispatch]);
}
