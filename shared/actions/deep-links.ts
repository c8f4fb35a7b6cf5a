import type { LiveTerminalLink, SharedHostLink, SshLink } from "../links/deeplink.ts";
import { createAction, createLocalAction } from "./create-action.ts";

/** Each of these names the window that should open the link's target. */
export const openSharedHostFromDeepLink = createAction<{ windowId: number } & SharedHostLink>(
  "OPEN_SHARED_HOST_FROM_DEEP_LINK",
);
export const openSshAddressFromDeepLink = createAction<{ windowId: number } & SshLink>(
  "OPEN_SSH_ADDRESS_FROM_DEEP_LINK",
);
export const openMultiplayerTerminalFromDeepLink = createAction<
  { windowId: number; connectionOrigin: string } & LiveTerminalLink
>("OPEN_MULTIPLAYER_TERMINAL_FROM_DEEP_LINK");

/** Joins a shared terminal in the window that dispatches it. */
export const openMultiplayerTerminal = createLocalAction<{ connectionOrigin: string } & LiveTerminalLink>(
  "OPEN_MULTIPLAYER_TERMINAL",
);

export const openKeyloomFromDeepLink = createAction("OPEN_KEYLOOM_FROM_DEEP_LINK");
