/*
 * Builds a menu record whose name, visibility and click follow the sharing state in the store. A
 * click has to pass the sign-in gate first, then brings the terminal's tab forward, and finally
 * either toggles the widget of the running session or starts a new one.
 */
import { useSelector, useStore } from "react-redux";
import { toggleMultiplayerWidgetOpened } from "#shared/state/multiplayer.ts";
import { getConnectionByTerminalId, isMultiplayerEnabled } from "#shared/state/multiplayer-selectors.ts";
import { openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isShareable, type TerminalRecord } from "#shared/state/terminal-record.ts";
import { selectTabByTerminalId } from "#shared/state/terminals-selectors.ts";
import { isUserUnauthorizedSelector } from "#shared/state/user.ts";
import { MULTIPLAYER_TITLE } from "#shared/terminal/multiplayer.ts";
import type { MenuItemRecord } from "../kit/menus/menu-item-record.ts";
import { SharingIcon } from "./sharing-icons.ts";
import { useMultiplayerSharing } from "./use-multiplayer-sharing.ts";

/** The entry of a tab's menu that starts sharing its terminal, or shows who is watching. */
export function useSharingMenuItem(terminal: TerminalRecord | undefined): MenuItemRecord {
  const { dispatch, getState } = useStore<RootState>();
  const { startMultiplayer, offerSignIn } = useMultiplayerSharing();
  // Users who are not signed in are offered the entry too, since the handler's gate can then ask
  // them to sign in.
  const isOffered = useSelector(
    (state: RootState) => isMultiplayerEnabled(state) || isUserUnauthorizedSelector(state),
  );
  // Undefined without a terminal as well as without a session. This one value picks both the
  // entry's name and the branch that the handler takes.
  const sessionId = useSelector(
    (state: RootState) => terminal && getConnectionByTerminalId(state, terminal.id)?.sessionId,
  );
  return {
    name: sessionId ? MULTIPLAYER_TITLE : "Start multiplayer",
    icon: <SharingIcon />,
    visible: terminal !== undefined && isShareable(terminal) && isOffered,
    async handler() {
      if (!terminal || !(await offerSignIn({ from: "LiveTerminal" }))) return;
      // Looked up after the wait for the gate, because the terminal's tab may have changed or gone
      // in the meantime. Without a tab this step is skipped.
      const tab = selectTabByTerminalId(getState(), terminal.id);
      if (tab) dispatch(openTab(tab.id));
      if (sessionId) dispatch(toggleMultiplayerWidgetOpened({ sessionId }));
      else await startMultiplayer(terminal, "Tab Context Menu");
    },
  };
}
