import assert from "node:assert/strict";
import { test } from "node:test";
import type { MessageBody, MultiplayerMessage } from "#shared/sharing/messages.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import { handleRequestControl } from "./control.ts";
import { takeGuestMessage } from "./guest-messages.ts";
import { takeHostMessage } from "./host-messages.ts";
import type { MultiplayerMessageSender } from "./message-sender.ts";
import { MultiplayerApi } from "./multiplayer-api.ts";

test("a request that a change of control has ended here is withdrawn from a host that gets it only now", () => {
  const api = new MultiplayerApi();
  const sent: MessageBody[] = [];
  const sender = { peerId: "guest", hostPeerId: "host", sendMessage: (body: MessageBody) => sent.push(body) };
  api.sender = sender as unknown as MultiplayerMessageSender;
  const grantTo = (controlOwner: string) =>
    takeHostMessage(api, {
      type: "access-control",
      action: "grant",
      controlOwner,
      metadata: {},
    } as MultiplayerMessage);

  handleRequestControl(api);
  grantTo("another");
  const [request] = sent;
  assert.ok(request?.type === "request");
  assert.deepEqual(sent.slice(1), [{ type: "request-cancel", requestId: request.requestId }]);
  // Nothing is waiting now.
  grantTo("a third");
  handleRequestControl(api);
  // The host's word on a change that is known here already ends no request.
  grantTo("a third");
  assert.equal(sent.length, 3);
});

test("a guest who gives control away hears it from the host, who may have given it to them anew meanwhile", () => {
  const api = new MultiplayerApi();
  const host = api.participantId;
  const guest = { peer: "peer", metadata: { participantId: "guest" } } as DataConnection;
  const receivers: DataConnection[] = [];
  const relay = (_: MultiplayerMessage, to: DataConnection[]) => receivers.push(...to);
  api.sender = { everyone: [guest], relay } as unknown as MultiplayerMessageSender;
  api.addParticipant({ participantId: host, peerId: "", username: "", isHost: true, isControlOwner: false });
  api.controlOwnerId = "guest";
  const metadata = { senderId: "guest", peerId: "peer" };
  const message = { type: "access-control", action: "grant", controlOwner: host, metadata };
  takeGuestMessage({ multiplayerApi: api, writeToShell() {} }, message as MultiplayerMessage, guest);
  assert.deepEqual([api.hasControl, receivers], [true, [guest]]);
});
