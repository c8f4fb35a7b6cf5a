import { useEffect, useEffectEvent, useRef } from "react";
import { useSelector } from "react-redux";
import { insertToSearchField } from "#shared/state/navigation.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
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

  const insert = useEffectEvent((search: string) => {
    searchRef.current?.focus();
    onInsert(search);
  });
  useEffect(
    () => listenToActions<string>(runner, insertToSearchField.type, ({ payload = "" }) => insert(payload)),
    [runner],
  );

  return { searchRef, firstHostRef, focusSearch };
}
