import { fromBase64 } from "#shared/sharing/frames.ts";
import type { MultiplayerMessage } from "#shared/sharing/messages.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import { handleTakeControlBack } from "./control.ts";
import type { MultiplayerShellBridge } from "./multiplayer-shell-bridge.ts";

/** Each request changes every window's state. Nobody asks and withdraws once a second by hand. */
const REQUEST_POINTS = 5;

/** The host takes from a guest only what that guest may do, and relays only what it has taken. */
export function takeGuestMessage(
  bridge: Pick<MultiplayerShellBridge, "multiplayerApi" | "writeToShell">,
  message: MultiplayerMessage,
  guest: DataConnection,
): void {
  const api = bridge.multiplayerApi;
  const { sender, controlOwnerId } = api;
  const { participantId } = guest.metadata;
  const { senderId, peerId } = message.metadata;
  if (!sender) return;
  // Everybody knows everybody's ids; only the connection tells who has really sent a message.
  if (senderId !== participantId || peerId !== guest.peer) return void guest.charge(1);

  if (message.type === "request" || message.type === "request-cancel") {
    if (message.type === "request" && !guest.charge(REQUEST_POINTS)) return;
    const request = { participantId, requestId: message.requestId };
    const isTaken = message.type === "request" ? api.addRequest(request) : api.cancelRequest(request);
    if (isTaken) sender.relay(message, sender.connectionsTo(controlOwnerId));
    return;
  }
  if (participantId !== controlOwnerId) return void guest.charge(1);

  switch (message.type) {
    case "terminal-input": {
      const { content } = message;
      return void bridge.writeToShell(typeof content === "string" ? content : fromBase64(content.base64));
    }
    case "response":
      return void sender.relay(message, sender.connectionsTo(api.findRequester(message.requestId)));
    case "access-control": {
      const { action, controlOwner } = message;
      // The guest has given control away, perhaps to somebody who has just left: it must not stay with nobody.
      const isGrant =
        action === "grant" && controlOwner !== participantId && api.participants.has(controlOwner);
      if (isGrant) api.grantControl(controlOwner);
      else if (action !== "refuse") return void handleTakeControlBack(api);
      else if (api.controlRequests.size > 0) api.rejectRequests();
      else return;
      // The sender gets it back, too: control or a request may have come to them from here while it was on its way.
      return void sender.relay(message, sender.everyone);
    }
  }
}
