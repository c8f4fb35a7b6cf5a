import type { MultiplayerApi } from "./multiplayer-api.ts";

// What the user can do about control. Each takes effect here at once, and is then sent to the others.

export function handleRequestControl(api: MultiplayerApi): void {
  const requestId = crypto.randomUUID();
  if (api.isHost || !api.addRequest({ participantId: api.participantId, requestId })) return;
  api.sender?.sendMessage({ type: "request", requestType: "edit-access", requestId });
}

export function handleCancelControlRequest(api: MultiplayerApi, requestId: string): void {
  if (!api.cancelRequest({ participantId: api.participantId, requestId })) return;
  api.sender?.sendMessage({ type: "request-cancel", requestId });
}

export function handleAcceptControl(api: MultiplayerApi, requestId: string): void {
  const requester = api.findRequester(requestId);
  if (!api.canManageControlOwnership || !requester) return;
  answerRequests(api, requestId);
  handleGrantControl(api, requester);
}

export function handleRejectControl(api: MultiplayerApi): void {
  const { controlOwnerId: controlOwner } = api;
  if (!api.canManageControlOwnership || !controlOwner) return;
  answerRequests(api);
  api.rejectRequests();
  api.sender?.sendMessage({ type: "access-control", action: "refuse", controlOwner });
}

export function handleGrantControl(api: MultiplayerApi, controlOwner: string): void {
  const isChange = api.participants.has(controlOwner) && controlOwner !== api.controlOwnerId;
  if (!api.canManageControlOwnership || !isChange) return;
  api.grantControl(controlOwner);
  api.sender?.sendMessage({ type: "access-control", action: "grant", controlOwner });
}

export function handleGiveUpControl(api: MultiplayerApi): void {
  const host = [...api.participants.values()].find(({ isHost }) => isHost);
  if (host) handleGrantControl(api, host.participantId);
}

export function handleTakeControlBack(api: MultiplayerApi): void {
  if (!api.isHost || api.hasControl) return;
  api.takeControl(api.participantId);
  api.sender?.sendMessage({ type: "access-control", action: "take", controlOwner: api.participantId });
}

/** Each response names its own request, by which the host finds whom to relay it to. */
function answerRequests({ sender, controlRequests }: MultiplayerApi, acceptedId?: string): void {
  for (const [participantId, requestId] of controlRequests) {
    const status = requestId === acceptedId ? "accepted" : "rejected";
    sender?.sendMessage({ type: "response", requestId, status }, sender.connectionsTo(participantId));
  }
}
