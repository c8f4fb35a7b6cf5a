import { useEffect } from "react";
import { useSelector } from "react-redux";
import { openTerminalSearch } from "#shared/actions/terminal.ts";
import { currentPathSelector, isPotentialHomePath, SFTP_TAB_ID } from "#shared/state/navigation.ts";
import { isCommandLetter } from "../../base/shortcuts/pressed-key.ts";
import { shortcutsBinder } from "../../base/shortcuts/shortcuts-binder.ts";
import { useShortcutCallbacks } from "../../base/shortcuts/use-shortcut-callbacks.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import { useWindowEventListener } from "../../kit/hooks/use-event-listener.ts";
import { getFocusedPopup } from "../../kit/popups/focused-popup.ts";

/**
 * Ctrl+F, the user's own shortcut for a search and the menu's "Find" go to the search field of the shown list. A tab
 * with a terminal has a search of its own, and Ctrl+F there is the shell's.
 */
export function useFindKeys(): void {
  const runner = useWorkflows();
  const path = useSelector(currentPathSelector);
  const isListShown = isPotentialHomePath(path) || path === SFTP_TAB_ID;

  useShortcutCallbacks({ openTerminalSearch: isListShown ? focusSearch : undefined });
  useEffect(() => {
    if (!isListShown) return;
    return listenToActions<{ windowId: number }>(runner, openTerminalSearch.type, ({ payload }) => {
      if (payload?.windowId === windowId()) focusSearch();
    });
  }, [isListShown, runner]);
  useWindowEventListener(
    (event) => {
      const isTaken = event.defaultPrevented || shortcutsBinder.getBoundShortcutFromEvent(event);
      if (isListShown && !isTaken && isCommandLetter(event, "f")) focusSearch();
    },
    [isListShown],
    "keydown",
  );
}

/** Goes to the search that is nearest to the focus: there can be one in each half of the screen, and one in its panel. */
function focusSearch(): void {
  if (getFocusedPopup()) return;
  for (let area = document.activeElement; area; area = area.parentElement) {
    const fields = [...area.querySelectorAll<HTMLInputElement>("input[type=search]:enabled")];
    const field = fields.find((each) => !each.closest("[inert]") && each.checkVisibility());
    field?.focus();
    field?.select();
    if (field) return;
  }
}
