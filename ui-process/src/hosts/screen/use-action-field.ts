import { useEffect, useEffectEvent, useRef } from "react";
import { useSelector } from "react-redux";
import { openTerminalSearch } from "#shared/actions/terminal.ts";
import { insertToSearchField } from "#shared/state/navigation.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { useShortcutCallbacks } from "../../base/shortcuts/use-shortcut-callbacks.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { listenToActions } from "../../kit/index.ts";
import { offerFocus } from "../quick-connect/offer-focus.ts";

interface ActionFieldInputs {
  onScreen: boolean;
  isPanelOpen: boolean;
  onInsert(search: string): void;
}

/** Puts the keyboard where the user begins: in the form for the first host while it is shown, else in the search. */
export function useActionField({ onScreen, isPanelOpen, onInsert }: ActionFieldInputs) {
  const runner = useWorkflows();
  const isSignedIn = useSelector(isUserAuthorizedSelector);
  const searchRef = useRef<HTMLInputElement>(null);
  const firstHostRef = useRef<HTMLInputElement>(null);

  const focusSearch = () => {
    searchRef.current?.focus();
    searchRef.current?.select();
  };
  useEffect(() => {
    if (onScreen && !isPanelOpen) offerFocus(firstHostRef.current ?? searchRef.current);
  }, [onScreen, isSignedIn]);
  useShortcutCallbacks({ openTerminalSearch: onScreen ? focusSearch : undefined });

  const insert = useEffectEvent((search: string) => {
    searchRef.current?.focus();
    onInsert(search);
  });
  useEffect(
    () => listenToActions<string>(runner, insertToSearchField.type, ({ payload = "" }) => insert(payload)),
    [runner],
  );
  // "Find" in the application menu. The field of a hidden screen is inert, and does not take the focus.
  useEffect(
    () =>
      listenToActions<{ windowId: number }>(runner, openTerminalSearch.type, ({ payload }) => {
        if (payload?.windowId === windowId()) focusSearch();
      }),
    [runner],
  );

  return { searchRef, firstHostRef, focusSearch };
}
