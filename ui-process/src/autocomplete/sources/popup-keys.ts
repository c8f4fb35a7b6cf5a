import { type EventObject, fromCallback } from "xstate";
import type { Dispose } from "#shared/dispose.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import type { AutocompleteEvent } from "../machine/autocomplete-context.ts";

/** Keeps from the shell the keys for which `take` returns true. It gets names such as "Tab" and "Shift+Tab". */
export function takeKeys(terminalApi: TerminalApi, take: (key: string) => boolean): Dispose {
  return terminalApi.onKeyboardEvent.subscribe((event) => {
    const { type, key, defaultPrevented, isComposing, shiftKey, ctrlKey, altKey, metaKey } = event;
    if (type !== "keydown" || defaultPrevented || isComposing || ctrlKey || altKey || metaKey) return;
    if (!take(shiftKey ? `Shift+${key}` : key)) return;
    event.preventDefault();
    event.stopPropagation();
  });
}

const [down, up] = [1, -1].map((diff) => ({ type: "updateActiveSuggestion", diff }) as const);

const navigationKeys: Partial<Record<string, AutocompleteEvent>> = {
  Enter: { type: "selectSuggestion", triggeredBy: "keyboard button" },
  Tab: down,
  ArrowDown: down,
  "Shift+Tab": up,
  ArrowUp: up,
  Escape: { type: "dismiss", reason: "userEscaped" },
};

/** The keys of a user who has entered the list. */
export const PopupKeyboardActor = fromCallback<EventObject, TerminalApi>(({ input, sendBack }) =>
  takeKeys(input, (key) => {
    const event = navigationKeys[key];
    if (event) sendBack(event);
    return event !== undefined;
  }),
);
