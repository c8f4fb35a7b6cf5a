import type { TransferableConnection } from "../connecting/connection.ts";
import { createAction } from "./create-action.ts";

/** The first action of a run; everything that must know when the program started takes `meta.startedAt`. */
export const appStarted = createAction(
  "APP_STARTED",
  (payload: { userDataPath: string; version: string }) => ({ payload, meta: { startedAt: Date.now() } }),
);

/** A platform window gained or lost the focus; the payload is its id. */
export const windowFocused = createAction<number>("WINDOW_FOCUSED");
export const windowBlurred = createAction<number>("WINDOW_BLURRED");

export const windowCreated = createAction<number>("WINDOW_CREATED");
export const windowDestroyed = createAction<number>("WINDOW_DESTROYED");
/** A page of this window has gone, and so have all service hosts that it used. */
export const serviceHostsEnded = createAction<number>("SERVICE_HOSTS_ENDED");

export const windowTitleChanged = createAction<{ title: string; windowId: number }>("WINDOW_TITLE_CHANGED");

/** A connection for another window to open, with its analytics properties. */
export interface ConnectionInNewWindow {
  connection: TransferableConnection;
  connectionOrigin?: string;
  tabTitle?: string;
  acquisitionChannel?: string;
}

export const openConnectionsInExistedWindow = createAction<{
  windowId: number;
  connections: ConnectionInNewWindow[];
}>("OPEN_CONNECTIONS_IN_EXISTED_WINDOW");
