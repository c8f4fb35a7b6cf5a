/*
 * Runs two links against each other over real transports. The same two tests run for a WebSocket
 * and for a local socket: one covers calls, their errors and the end of the link, the other the
 * order of events and how a sender is held back. A last test forks a child process and kills it,
 * since the end of a process can't be shown between two links in one process.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { createServer, type Server, Socket } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { WebSocket, WebSocketServer } from "ws";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { UserCancelDialogueError } from "../errors.ts";
import { localSocketChannel } from "../node/local-socket-channel.ts";
import { Link, LinkClosedError } from "./link.ts";
import { processChannel } from "./process-channel.ts";
import { webSocketChannel } from "./web-socket-channel.ts";

interface Pair {
  near: Link;
  far: Link;
}

const pairs: Record<string, (test: TestContext) => Promise<Pair>> = {
  async WebSocket(test) {
    const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
    test.after(() => server.close());
    await once(server, "listening");
    const client = new WebSocket(`ws://127.0.0.1:${(server.address() as { port: number }).port}`);
    // Made before the server reports the connection, so the channel already listens when the
    // socket opens or closes.
    const near = new Link(webSocketChannel(client));
    const [socket] = await once(server, "connection");
    return { near, far: new Link(webSocketChannel(socket)) };
  },
  async "local socket"(test) {
    const path = join(temporaryFolder(test), "socket");
    const server: Server = createServer().listen(path);
    test.after(() => server.close());
    const client = new Socket().connect(path);
    const [socket] = await once(server, "connection");
    return { near: new Link(localSocketChannel(client)), far: new Link(localSocketChannel(socket)) };
  },
};

for (const [name, connect] of Object.entries(pairs)) {
  test(`${name}: calls are answered, fail with their own error, and end with the link`, async (t) => {
    const { near, far } = await connect(t);
    t.after(() => near.close());
    const module = {
      add: (a: number, b: number) => a + b,
      cancel(): void {
        throw new UserCancelDialogueError("no");
      },
      // Never settles, so a call to it is still waiting for its answer when the link closes.
      wait: () => new Promise<void>(() => {}),
    };
    far.provide("sums", module);
    const sums = near.use<typeof module>("sums");

    assert.equal(await sums.add(1, 2), 3);
    await assert.rejects(sums.cancel(), UserCancelDialogueError);
    await assert.rejects(near.use<{ none(): void }>("sums").none(), /offers no operation "none"/);

    const answer = sums.wait();
    far.close();
    await assert.rejects(answer, LinkClosedError);
    await near.closed;
    // After the close a call is rejected at once, without sending anything.
    await assert.rejects(sums.add(1, 2), LinkClosedError);
  });

  test(`${name}: events arrive whole and in order, and a slow reader holds the sender back`, async (t) => {
    const { near, far } = await connect(t);
    t.after(() => near.close());
    // Every seventh event has 300,000 bytes and the others at most 4, so large and tiny or empty
    // messages follow each other closely.
    const sizes = Array.from({ length: 100 }, (_, index) => (index % 7 === 0 ? 300_000 : index % 5));
    const received: number[] = [];
    const handled = Promise.withResolvers<void>();
    const isOverLimit = Promise.withResolvers<void>();
    const isComplete = Promise.withResolvers<void>();
    far.on<{ index: number; bytes: Uint8Array }>("data", ({ index, bytes }) => {
      assert.ok(bytes.length === sizes[index] && bytes.every((byte) => byte === index));
      received.push(index);
      // Events 0, 7, 14 and 21 make 1,200,000 bytes, the first total above the 1,048,576 that a
      // sender may have unhandled. Three large ones, about 900,000 bytes, stay below it.
      if (received.filter((each) => each % 7 === 0).length === 4) isOverLimit.resolve();
      if (received.length === sizes.length) isComplete.resolve();
      // The far side acknowledges an event only when this promise has settled, so until then the
      // sender's backlog can only grow.
      return handled.promise;
    });

    let sent = 0;
    const sending = (async () => {
      for (const [index, size] of sizes.entries()) {
        near.emit("data", { index, bytes: new Uint8Array(size).fill(index) });
        sent++;
        await near.drained();
      }
    })();
    await isOverLimit.promise;
    // Nobody provides this module, so the call fails, but its answer comes back only after the
    // events sent before it have been delivered.
    await near
      .use<{ answer(): void }>("nobody")
      .answer()
      .catch(() => {});
    assert.equal(sent, received.length);

    // Lets the acknowledgements go out, which brings the backlog below the limit and wakes the
    // waiting sender.
    handled.resolve();
    await Promise.all([sending, isComplete.promise]);
    assert.deepEqual(received, [...sizes.keys()]);
  });
}

test("a child process answers its parent, and its sudden death closes the link", async (t) => {
  // With the default JSON serialization bytes would arrive as plain objects, which the channel
  // ignores.
  const child = fork(new URL("link.child.ts", import.meta.url), { serialization: "advanced" });
  t.after(() => child.kill("SIGKILL"));
  const link = new Link(processChannel(child));
  const counter = link.use<{ length(bytes: Uint8Array): number; wait(): void }>("counter");
  assert.equal(await counter.length(new Uint8Array(3_000_000)), 3_000_000);
  const answer = counter.wait();
  // SIGKILL leaves the child no chance to say goodbye, so the parent learns of it from the
  // "disconnect" event alone.
  child.kill("SIGKILL");
  await assert.rejects(answer, LinkClosedError);
});
