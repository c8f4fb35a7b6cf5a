import { type Channel, Inbox } from "#shared/link/channel.ts";
import { Link } from "#shared/link/link.ts";

/** The two ends of a connection within this process. As between processes, each message comes in a turn of its own. */
export function connectedLinks(): [Link, Link] {
  const inboxes = [new Inbox(), new Inbox()] as const;
  const close = () => setImmediate(() => inboxes.forEach((inbox) => void inbox.close()));
  const end = (own: Inbox, other: Inbox): Channel => ({
    send: (message) => setImmediate(() => other.take(message)),
    onMessage: own.onMessage,
    onClose: own.onClose,
    close,
  });
  return [new Link(end(inboxes[0], inboxes[1])), new Link(end(inboxes[1], inboxes[0]))];
}
