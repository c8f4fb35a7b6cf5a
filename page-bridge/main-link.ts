import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";

declare global {
  /** Both from `public/early-link.js`. */
  var mainSocket: WebSocket;
  var earlyMessages: ArrayBuffer[];
}

const channel = webSocketChannel(mainSocket);
mainSocket.onmessage = null;
for (const data of earlyMessages.splice(0)) mainSocket.dispatchEvent(new MessageEvent("message", { data }));

/** This page's link to the main process. */
export const mainLink = new Link(channel);

/**
 * The main process disconnects a page that stopped reading for too long. If it has died itself, the browser exits
 * first.
 */
const RELOAD_AFTER_MS = 1000;
void mainLink.closed.then(() => setTimeout(() => location.reload(), RELOAD_AFTER_MS));
