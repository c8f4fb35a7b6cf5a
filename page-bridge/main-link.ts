import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";

const id = new URLSearchParams(location.search).get("id") ?? "-1";

/** This page's one line to the main process. */
export const mainLink = new Link(webSocketChannel(new WebSocket(`/link/${id}`)));
