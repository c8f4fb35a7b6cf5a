import type { LiveTerminalLink, SharedHostLink, SshLink } from "../links/deeplink.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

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

/**
 * Asks the background process to join a shared terminal in this window. As a request it is kept while that
 * process is still starting.
 */
export const openMultiplayerTerminal = createRequest<
  { windowId: number; connectionOrigin: string } & LiveTerminalLink
>("OPEN_MULTIPLAYER_TERMINAL");

export const openKeyloomFromDeepLink = createAction("OPEN_KEYLOOM_FROM_DEEP_LINK");
