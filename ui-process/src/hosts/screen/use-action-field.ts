import { useEffect, useRef } from "react";
import { useSelector } from "react-redux";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { offerFocus } from "../quick-connect/offer-focus.ts";

interface ActionFieldInputs {
  onScreen: boolean;
  isPanelOpen: boolean;
}

/** Puts the keyboard where the user begins: in the form for the first host while it is shown, else in the search. */
export function useActionField({ onScreen, isPanelOpen }: ActionFieldInputs) {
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

  return { searchRef, firstHostRef, focusSearch };
}
