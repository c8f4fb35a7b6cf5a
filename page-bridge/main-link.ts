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

/** This page's one line to the main process. */
export const mainLink = new Link(channel);
