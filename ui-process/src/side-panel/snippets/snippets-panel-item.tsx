/*
 * Draws one snippet as a row of the side panel and carries out what the user asks of it. Running
 * and pasting dispatch the same action for the given terminal and differ in a single flag, and the
 * row's click, its buttons and its context menu share these handlers. Which snippet is selected is
 * the parent's business, reached through onToggle. The row itself keeps only the position of its
 * open menu and a short-lived running mark that drives the spinner.
 */
import { type MouseEvent, useEffect, useState } from "react";
import { analytics } from "#shared/actions/analytics.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete } from "#shared/vaults/permissions.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { useWindowStore } from "../../forms/saving/use-window-store.ts";
import { SnippetIcon } from "../../kit/icons/interface-icons.tsx";
import {
  ActionRow,
  AUTO_ANIMATION_DURATION,
  CodeLine,
  defineStyles,
  type MenuItemRecord,
  RectangleSpinner,
  RowButton,
  useClickOrDoubleClick,
} from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { EntitiesContextMenu } from "../../lists/index.ts";
import { runSnippet, runSnippetInActiveTerminals } from "../../sessions/snippet-actions.ts";
import { removeSnippets } from "../../snippets/remove-snippets.ts";

interface SnippetsPanelItemProps {
  snippet: Snippet;
  terminalId: string;
  /** Nothing can be typed into the terminal. */
  isDisabled: boolean;
  /** Its script is shown in full. */
  isSelected: boolean;
  onToggle: () => void;
  onEdit: () => void;
}

const useStyles = defineStyles()({
  spinner: { flexShrink: 0, borderRadius: "var(--corner-radius-small-medium)" },
  icon: {
    display: "grid",
    placeItems: "center",
    width: 30,
    height: 30,
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--card-a)",
    color: "var(--text-secondary)",
  },
  texts: { flex: 1, minWidth: 0 },
  title: { lineHeight: "20px", ...ellipsis },
  script: { color: "var(--text-secondary)" },
});

/** A snippet in the side panel, with its buttons and its menu. */
export function SnippetsPanelItem({
  snippet,
  terminalId,
  isDisabled,
  isSelected,
  onToggle,
  onEdit,
}: SnippetsPanelItemProps) {
  const { classes } = useStyles();
  const { store, runner } = useWindowStore();
  const [menuPosition, setMenuPosition] = useState<{ top: number; left: number }>();
  const [isRunning, setRunning] = useState(false);
  // The mark goes out after a fixed time and says nothing about when the command ends. A second
  // run while it is lit leaves the state at true, so the effect does not start again and the first
  // timer still puts it out. The cleanup cancels the timer if the row is unmounted first.
  useEffect(() => {
    if (!isRunning) return;
    // setTimeout hands its third argument to the callback, so this calls setRunning(false).
    const timer = setTimeout(setRunning, AUTO_ANIMATION_DURATION - 300, false);
    return () => clearTimeout(timer);
  }, [isRunning]);

  // Builds a handler instead of acting at once, so that both variants can be passed around as
  // plain callbacks. The spinner is shown for a paste as well.
  const type = (runImmediately: boolean) => () => {
    store.dispatch(runSnippet({ snippet, runImmediately, mediatorId: terminalId }));
    setRunning(true);
  };
  const run = type(true);
  const paste = type(false);
  const click = useClickOrDoubleClick(onToggle, run);

  // A function, called only while the menu is open, so closed rows never compute permissions. It
  // reads the store directly without subscribing: the Remove entry follows the state at the time
  // of the render.
  const menuItems = (): MenuItemRecord[] => [
    { name: "Run", disabled: isDisabled, handler: run },
    {
      name: "Edit",
      handler() {
        // A snippet with a null or undefined id is reported by its local id instead.
        const entityID = snippet.id ?? snippet.local_id;
        store.dispatch(
          analytics("editEntityScreenOpened", {
            entity: "Snippet",
            origin: "Terminal Snippets Panel",
            entityID,
          }),
        );
        onEdit();
      },
    },
    {
      name: "Run in all tabs",
      disabled: isDisabled,
      // The entry is disabled by this terminal's lock, although the action is not tied to this
      // terminal and gets no terminal id.
      handler() {
        store.dispatch(runSnippetInActiveTerminals(snippet));
        setRunning(true);
      },
    },
    { name: "Paste", disabled: isDisabled, handler: paste },
    { name: "Copy", handler: () => void windowClipboard.writeText(snippet.script) },
    { name: "View more", endAdornment: "Click", handler: onToggle },
    {
      name: "Remove",
      visible: canDelete([snippet], editableVaultsSelector(store.getState())),
      disabled: isDisabled,
      handler: () => void removeSnippets(runner, { snippets: [snippet], snippetsPackages: [] }),
    },
  ];

  // The browser's own menu is suppressed. Client coordinates are kept because the menu is anchored
  // to a point in the window, not to an element. A locked terminal does not prevent opening: the
  // entries are disabled one by one, so Edit, Copy and View more still work.
  function openMenu(event: MouseEvent): void {
    event.preventDefault();
    setMenuPosition({ top: event.clientY, left: event.clientX });
  }

  const actions = !isDisabled && (
    <>
      <RowButton onClick={run}>Run</RowButton>
      <RowButton onClick={paste}>Paste</RowButton>
    </>
  );
  return (
    <>
      <ActionRow
        actions={actions}
        expandedText={isSelected ? snippet.script : undefined}
        onClick={isDisabled ? undefined : click}
        onContextMenu={openMenu}
      >
        <RectangleSpinner status={isRunning ? "auto" : "none"} spinnerContainerClassName={classes.spinner}>
          <span className={classes.icon}>
            <SnippetIcon />
          </span>
        </RectangleSpinner>
        <div className={classes.texts}>
          <div className={classes.title}>{snippet.label || snippet.script}</div>
          {!isSelected && <CodeLine className={classes.script}>{snippet.script}</CodeLine>}
        </div>
      </ActionRow>
      {menuPosition && (
        <EntitiesContextMenu
          open
          autoClose
          isTerminal
          disableBackdrop
          anchorReference="anchorPosition"
          anchorPosition={menuPosition}
          menuItems={menuItems()}
          onClose={() => setMenuPosition(undefined)}
        />
      )}
    </>
  );
}
