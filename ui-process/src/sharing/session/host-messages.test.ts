import assert from "node:assert/strict";
import { test } from "node:test";
import type { MessageBody, MultiplayerMessage } from "#shared/sharing/messages.ts";
import { handleRequestControl } from "./control.ts";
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
  // Nothing is waiting now, nor once the own request has been granted.
  grantTo("a third");
  handleRequestControl(api);
  grantTo(api.participantId);
  assert.equal(sent.length, 3);
});
