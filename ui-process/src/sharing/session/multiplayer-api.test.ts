/*
 * Checks that ending a session while somebody else has control signals a gain of control once on
 * the host's side and not at all on a guest's.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MultiplayerMessageSender } from "./message-sender.ts";
import { MultiplayerApi } from "./multiplayer-api.ts";

test("the end of a session gives control back to its host, but to no guest", () => {
  const gainedBy = (peerId: string) => {
    const api = new MultiplayerApi();
    let gains = 0;
    api.onControlGained.subscribe(() => void gains++);
    api.sender = { peerId, hostPeerId: "host" } as MultiplayerMessageSender;
    api.controlOwnerId = "somebody else";
    api.dispose();
    return gains;
  };
  assert.deepEqual(["host", "guest"].map(gainedBy), [1, 0]);
});
