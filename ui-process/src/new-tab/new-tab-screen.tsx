/*
 * Lays out the screen of a new tab: a search field, the workspace templates and the recent
 * connections, or an empty state if there are neither. The search field is only a way into the
 * command palette: clicks and typed text are passed on through the store. The two sections are
 * siblings that share the draft state kept in `NewTabScreen`. `onScreen` tells the parts whether
 * the tab is showing, and the field uses it to take the focus when the tab comes into view.
 */
import { createSelector } from "@reduxjs/toolkit";
import { useEffect, useRef, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { KeyCaps, useShortcutKeys } from "../base/shortcuts/key-caps.tsx";
import { windowId } from "../base/window/window-identity.ts";
import {
  requestCommandPaletteToggle,
  toggleCommandPaletteSelector,
} from "../command-palette/palette-state.ts";
import { typeAhead } from "../command-palette/type-ahead.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { SearchIcon, TimeIcon } from "../kit/icons/interface-icons.tsx";
import { EmptyScreenCard, EmptyScreenIcon, EmptyScreenWrapper } from "../kit/layout/empty-screens.tsx";
import { bareInput } from "../kit/shared-rules.ts";
import { workspaceTemplatesSelector } from "../workspaces/templates-selectors.ts";
import { recentConnectionsSelector } from "./recent-connections.ts";
import { RecentConnectionsSection } from "./recent-connections-section.tsx";
import { WorkspaceTemplatesSection } from "./workspace-templates-section.tsx";

const useStyles = defineStyles()({
  screen: {
    display: "flex",
    flexDirection: "column",
    gap: 20,
    width: "min(720px, 100% - 40px)",
    height: "100%",
    margin: "0 auto",
    // With the tab bar above it, the field is where the palette opens.
    padding: "calc(86px - var(--horizontal-tabs-height)) 0 20px",
  },
  field: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 10,
    height: 44,
    padding: "0 12px 0 21px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--entity-item-background)",
    color: "var(--text-secondary)",
    cursor: "text",
    "&:focus-within": { boxShadow: "0 0 0 1px var(--border-accent)" },
  },
  input: {
    ...bareInput,
    flex: 1,
    color: "var(--text-primary)",
    fontSize: 14,
    "&::placeholder": { color: "var(--text-secondary)" },
  },
});

/**
 * Takes the highest `local_id` as the newest. `toSorted` returns a copy, which leaves the array in
 * the store untouched, and the memoised selector hands out the same copy until the templates
 * change.
 */
const newestTemplatesFirstSelector = createSelector(workspaceTemplatesSelector, (templates) =>
  templates.toSorted((a, b) => b.local_id! - a.local_id!),
);

/** Where work begins: a search, the saved workspaces and the hosts that were used last. */
export function NewTabScreen({ onScreen }: { onScreen: boolean }) {
  const templates = useSelector(newestTemplatesFirstSelector);
  const connections = useSelector(recentConnectionsSelector);
  // Set when the connections section creates a draft and cleared when the templates section has
  // named it. It lives here because neither section can see the other.
  const [hasDraft, setHasDraft] = useState(false);
  return (
    <div className={useStyles().classes.screen}>
      <NewTabSearchField onScreen={onScreen} />
      {templates.length > 0 && (
        <WorkspaceTemplatesSection
          templates={templates}
          onScreen={onScreen}
          hasDraft={hasDraft}
          onDraftNamed={() => setHasDraft(false)}
        />
      )}
      {connections.length > 0 && (
        <RecentConnectionsSection
          connections={connections}
          onScreen={onScreen}
          onDraftCreated={() => setHasDraft(true)}
        />
      )}
      {templates.length === 0 && connections.length === 0 && <RecentSessionsEmptyState />}
    </div>
  );
}

/** Looks like the palette's input and leads there; it never keeps a text. */
function NewTabSearchField({ onScreen }: { onScreen: boolean }) {
  const { classes } = useStyles();
  const store = useStore<UiState>();
  const input = useRef<HTMLInputElement>(null);
  // A click passes no `userInput`, typing passes the text of the field.
  const openPalette = (userInput?: string) =>
    store.dispatch(
      requestCommandPaletteToggle({
        isOpen: true,
        commandPaletteOpenedVia: "New Tab Empty State Search Field",
        userInput,
      }),
    );
  useEffect(() => {
    if (!onScreen) return;
    // Reads the state once instead of subscribing to it, so a dialog or palette that closes later
    // does not run the effect again and move the focus.
    const state = store.getState();
    // An open dialog in this window keeps the focus.
    if (!hasOpenedDialogsSelector(state, windowId())) input.current?.focus();
    // An open palette takes what was typed ahead by itself.
    if (toggleCommandPaletteSelector(state).isOpen) return;
    // If keys are waiting, the palette is opened without a text and picks them up itself; only an
    // empty type-ahead is released here.
    if (typeAhead.isEmpty) typeAhead.release();
    else openPalette();
  }, [onScreen]);
  // A click on the icon or the key caps makes the browser send a second click to the input, which
  // bubbles up to the label as well. Reacting only to the one whose target is the input opens the
  // palette once. The fixed empty `value` makes React clear what was typed after it has been
  // passed on.
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: typing opens the palette, too
    <label className={classes.field} onClick={(event) => event.target === input.current && openPalette()}>
      <SearchIcon />
      <input
        ref={input}
        className={classes.input}
        placeholder="Search hosts or tabs"
        value=""
        onChange={({ target }) => openPalette(target.value)}
      />
      <KeyCaps keys={useShortcutKeys("commandPalette")} />
    </label>
  );
}

function RecentSessionsEmptyState() {
  // Keys such as "ctrl" and "j" would read "CTRL+J". Without any keys the join gives an empty
  // string, and the sentence about the shortcut is left out.
  const shortcut = useShortcutKeys("commandPalette").join("+").toUpperCase();
  return (
    <EmptyScreenWrapper>
      <EmptyScreenCard
        icon={
          <EmptyScreenIcon>
            <TimeIcon />
          </EmptyScreenIcon>
        }
        title="Recent sessions"
        text={
          <>
            Your recent sessions will be visible here.
            {shortcut && <br />}
            {shortcut && `In the meantime, start connecting with ${shortcut}`}
          </>
        }
      />
    </EmptyScreenWrapper>
  );
}
