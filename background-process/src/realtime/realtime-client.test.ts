import assert from "node:assert/strict";
import { once } from "node:events";
import { Agent } from "node:http";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import { type WebSocket, WebSocketServer } from "ws";
import type { CloudApi } from "../api/cloud-api.ts";
import { RealtimeClient } from "./realtime-client.ts";
import { RealtimeSocket } from "./realtime-socket.ts";

// The real service lets a token live for an hour and answers every ping, so these cases have a peer of their own.

async function startPeer(t: TestContext) {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0, autoPong: false });
  t.after(() => server.close());
  await once(server, "listening");
  const connected = once(server, "connection").then(([socket]) => socket as WebSocket);
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, connected };
}

const answer = (peer: WebSocket, id: number, result: object) => peer.send(JSON.stringify({ id, result }));
const nextCommand = async (peer: WebSocket) => JSON.parse(String((await once(peer, "message"))[0]));

test("a token is replaced on the open connection before it ends", async (t) => {
  const { address, connected } = await startPeer(t);
  let tokenCount = 0;
  const api = {
    addresses: { getRealtime: async () => address, agentFor: () => new Agent() },
    getRealtimeToken: async () => ({ token: `token ${++tokenCount}` }),
  };
  const client = new RealtimeClient(api as unknown as CloudApi);
  t.after(() => client.disconnect());
  void client.run();

  const peer = await connected;
  const commands = [];
  for (const expiresInMs of [10, 3_600_000]) {
    const { id, method, params } = await nextCommand(peer);
    commands.push(`${method} ${params.token}`);
    answer(peer, id, { expiresInMs, info: { userId: 1, deviceId: 1, clientId: "a" } });
  }
  assert.deepEqual(commands, ["connect token 1", "refresh token 2"]);
});

test("a connection lasts while its pings are answered, and counts as lost when one is not", async (t) => {
  const { address, connected } = await startPeer(t);
  t.mock.timers.enable({ apis: ["setInterval"] });
  const socket = new RealtimeSocket(address.replace("http", "ws"), new Agent());
  t.after(() => socket.close());
  const [peer] = await Promise.all([connected, socket.opened]);
  const nextPing = () => {
    t.mock.timers.tick(25_000);
    return once(peer, "ping");
  };

  await nextPing();
  peer.pong();
  // The answer to a command comes after the pong.
  const asked = socket.call("unsubscribe", { channel: "any" });
  answer(peer, (await nextCommand(peer)).id, {});
  await asked;

  await nextPing();
  const unanswered = socket.call("unsubscribe", { channel: "any" });
  t.mock.timers.tick(25_000);
  await assert.rejects(unanswered, { status: 0 });
});
