import type { MultiplayerMessage, MultiplayerSessionPeer } from "#shared/sharing/messages.ts";
import type { MultiplayerApi } from "./multiplayer-api.ts";

/** A guest takes the host's word on who is there and who holds control. */
export function takeHostMessage(api: MultiplayerApi, message: MultiplayerMessage): void {
  const { senderId: participantId, peerId } = message.metadata;
  switch (message.type) {
    case "request":
      return void api.addRequest({ participantId, requestId: message.requestId });
    case "request-cancel":
      return void api.cancelRequest({ participantId, requestId: message.requestId });
    case "response":
      // An accepted request ends with the grant that follows.
      if (message.status === "rejected" && api.findRequester(message.requestId))
        api.rejectRequests(participantId);
      return;
    case "access-control": {
      // The user has given control away themselves, and may have asked for it again since.
      if (message.action === "grant" && message.controlOwner === api.controlOwnerId) return;
      const requestId = api.controlRequests.get(api.participantId);
      if (message.action === "grant") api.grantControl(message.controlOwner);
      else if (message.action === "take") api.takeControl(message.controlOwner);
      else api.rejectRequests();
      // The user's own request may reach the host only after this change, and would then stay in the host's list.
      if (requestId) api.sender?.sendMessage({ type: "request-cancel", requestId });
      return;
    }
    case "peer-connected": {
      const { userId, username } = message;
      const isHost = peerId === api.hostPeerId;
      return void api.addParticipant({
        participantId,
        peerId,
        userId,
        username,
        isHost,
        isControlOwner: false,
      });
    }
    case "peer-disconnected":
      return void api.removeParticipant(participantId);
    case "session-state":
      return void applySessionState(api, message.peers);
  }
}

function applySessionState(api: MultiplayerApi, listed: MultiplayerSessionPeer[]): void {
  const peers = listed.map((each) => ({ ...each, isHost: each.peerId === api.hostPeerId }));
  const controlOwnerId = peers.find(({ isControlOwner }) => isControlOwner)?.participantId;
  if (!controlOwnerId) return;
  api.controlOwnerId = controlOwnerId;
  const isListed = (id: string) => peers.some((each) => each.participantId === id);
  for (const id of api.participants.keys()) if (!isListed(id)) api.removeParticipant(id);
  for (const each of peers) api.addParticipant(each);
  api.connectionEvents.onSessionStateUpdate.emit({ peers, controlOwnerId });
}
