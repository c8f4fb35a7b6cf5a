import { type Channel, Inbox } from "#shared/link/channel.ts";
import { Link } from "#shared/link/link.ts";

/**
 * The two ends of an in-process connection. As between processes, each message arrives in its own event loop turn.
 */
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
