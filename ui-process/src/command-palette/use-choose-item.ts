import { useStore } from "react-redux";
import { Connection } from "#shared/connecting/connection.ts";
import { getHostDefaultConnectAction, parseQuickConnectHost } from "#shared/connecting/quick-connect.ts";
import type { Host } from "#shared/records/host.ts";
import { openLocalTerminal, openSerialConnection, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { windowId } from "../base/window/window-identity.ts";
import { enterHosts } from "../sessions/connection-actions.ts";
import { selectNewTabPosition } from "../tabs/new-tab-position.ts";
import type { PaletteItem } from "./palette-groups.ts";
import { requestCommandPaletteToggle, trackCommandPaletteSelectItem } from "./palette-state.ts";

const connectionOrigin = "Command Palette";

const itemTypes = {
  NEW_CONNECTION: "Host",
  JUMP_TO_TAB: "Tab",
  QUICK_CONNECT: "Quick Connect",
  NEW_TERMINAL: "Terminal",
  NEW_SERIAL: "Serial",
} as const;

/** Closes the palette and runs a row's command. */
export function useChooseItem() {
  const store = useStore<RootState>();
  const { dispatch } = store;
  return (item: PaletteItem, position: number, via: "Click" | "Enter"): void => {
    const targetTabPosition = selectNewTabPosition(store.getState());
    const connect = (host: Host, quick: boolean) => {
      const connection = new Connection({ host, quick, protocol: getHostDefaultConnectAction(host) });
      dispatch(enterHosts([{ connection, connectionOrigin }], { targetTabPosition }));
    };
    dispatch(requestCommandPaletteToggle({ isOpen: false }));
    dispatch(
      trackCommandPaletteSelectItem({
        commandPaletteItemType: itemTypes[item.action],
        commandPaletteItemSelectedVia: via,
        ...(item.action !== "QUICK_CONNECT" && { position }),
      }),
    );
    const place = { windowId: windowId(), targetTabPosition };
    if (item.action === "NEW_CONNECTION") connect(item.host, false);
    if (item.action === "JUMP_TO_TAB") dispatch(openTab(item.path));
    if (item.action === "QUICK_CONNECT") connect(parseQuickConnectHost(item.title), true);
    if (item.action === "NEW_TERMINAL") dispatch(openLocalTerminal({ ...place, connectionOrigin }));
    if (item.action === "NEW_SERIAL") dispatch(openSerialConnection({ ...place, source: connectionOrigin }));
  };
}
