/*
 * Ties the search field to the store and to the terminal. Typing stores the query and dispatches a
 * search step, and Enter and the arrows dispatch further steps; each step carries the window's id,
 * by which a listener can tell whether it is meant. Whether the search is open is kept in the
 * store, and an effect turns that into the input's real focus. The local `isFocused` only serves
 * the field's colour.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { openTerminalSearch } from "#shared/actions/terminal.ts";
import { getFormattedShortcutKeys } from "#shared/shortcuts/keys.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { shortcutSelector } from "#shared/state/shortcuts.ts";
import { closeTerminalSearch, setSearchQuery } from "#shared/state/terminal-search.ts";
import { isSearchFocusedSelector, searchQuerySelector } from "#shared/state/terminals-selectors.ts";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { type TerminalColors, useThemeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { exitFromSearch, findNextMatch, findPrevMatch } from "./search-actions.ts";
import { TerminalSearchField } from "./terminal-search-field.tsx";

/** The field of the side panel that searches the window's active terminal, from the newest output upwards. */
export function TerminalSearch({ colorScheme }: { colorScheme: TerminalColors }) {
  const dispatch = useDispatch();
  const input = useRef<HTMLInputElement>(null);
  const [isFocused, setFocused] = useState(false);
  // The function is called on the first render only, so the id stays the same afterwards.
  const [ownWindowId] = useState(windowId);
  const query = useSelectorWithWindowId(searchQuerySelector);
  const isOpen = useSelectorWithWindowId(isSearchFocusedSelector);
  const { terminalColors } = useThemeColors(colorScheme);

  // Follows changes of `isOpen`, so it does nothing when an open search is opened again. Selecting
  // the text lets the user type over the last query.
  useEffect(() => {
    if (isOpen) {
      input.current?.focus();
      input.current?.select();
    } else input.current?.blur();
  }, [isOpen]);

  // `options` is left out altogether unless given, as with Enter and the arrows.
  const find = (step: typeof findPrevMatch, criteria: string, options?: { incremental: true }) =>
    dispatch(step({ windowId: ownWindowId, query: { criteria, ...(options && { options }) } }));

  const handleKey = (event: KeyboardEvent) => {
    // Enter and Escape belong to the input method while it is composing.
    if (event.nativeEvent.isComposing) return;
    // Read from the element, which has the newest text even if the store's query has not been
    // rendered yet.
    const criteria = input.current?.value ?? "";
    if (event.key === "Enter") {
      event.preventDefault();
      // The search runs upwards, so plain Enter takes the previous match and Shift+Enter the next.
      // An empty field starts no search.
      if (criteria) find(event.shiftKey ? findNextMatch : findPrevMatch, criteria);
    }
    if (event.key === "Escape") {
      // Closing makes the effect blur the input; the second action is what gives the focus to the
      // terminal.
      dispatch(closeTerminalSearch(ownWindowId));
      dispatch(exitFromSearch());
    }
  };

  return (
    <div className={terminalColors}>
      <TerminalSearchField
        searchPlaceholder={useSearchPlaceholder()}
        searchValue={query}
        isActive={isOpen || isFocused || query !== ""}
        innerRef={input}
        deleteFocus={() => {
          // The field keeps the focus while the user is in another window.
          if (isOpen && document.hasFocus()) dispatch(closeTerminalSearch(ownWindowId));
        }}
        onPrev={() => find(findPrevMatch, query)}
        onNext={() => find(findNextMatch, query)}
        onKeydown={handleKey}
        onClick={(event) => {
          dispatch(openTerminalSearch({ windowId: ownWindowId, source: "Terminal Side Bar" }));
          // With the focus already here, the browser may place the caret as usual.
          if (document.activeElement === input.current) return;
          // Otherwise the click would move the caret and clear the selection.
          event.preventDefault();
          input.current?.focus();
          input.current?.select();
        }}
        onChange={({ target: { value } }) => {
          // An emptied field is passed on as well, so the terminal hears that the criteria are
          // gone.
          dispatch(setSearchQuery({ windowId: ownWindowId, query: value }));
          find(findPrevMatch, value, { incremental: true });
        }}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      />
    </div>
  );
}

function useSearchPlaceholder(): string {
  // Keys "Ctrl" and "F" would give "Search terminal - Ctrl + F"; without keys the hint is left
  // out.
  const entry = useSelector((state: RootState) => shortcutSelector(state, "openTerminalSearch"));
  const keys = getFormattedShortcutKeys(entry);
  return keys.length > 0 ? `Search terminal - ${keys.join(" + ")}` : "Search terminal";
}
