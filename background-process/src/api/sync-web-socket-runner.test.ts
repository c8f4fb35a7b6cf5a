/*
 * Tests the push runner against a local WebSocket server that plays the service. The helper
 * scripts the server's messages and returns both the outcome and the partial sets that were handed
 * over, so each case can compare the two together.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import { WebSocketServer } from "ws";
import { SyncWebSocketRunner } from "./sync-web-socket-runner.ts";

/**
 * For example, chunk("a", 1, 3) carries the records 1 and 3 of set "a".
 */
const chunk = (set_name: string, ...payload: number[]) => ({ action: "sync.chunks", set_name, payload });

/** Runs a push against a server that signs everybody in and then answers with these messages. */
async function push(
  t: TestContext,
  messages: object[],
  signal = new AbortController().signal,
  save: (sets: unknown) => void = () => {},
) {
  // Port 0 lets the system choose a free port, which is read back once the server listens.
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  t.after(() => server.close());
  server.on("connection", (client) => {
    client.once("message", () => {
      // The second message is the push itself. Its listener is added before the login is answered,
      // so it cannot come too early.
      client.once("message", () => {
        // Every run thus also checks that text which is not JSON is skipped.
        client.send("no JSON");
        for (const message of messages) client.send(JSON.stringify(message));
        // An empty script stands for a service that hangs up without an answer.
        if (messages.length === 0) client.close();
      });
      // The runner goes by the action before the status, so even this 500 must not end the push.
      client.send(JSON.stringify({ action: "login", status: 500 }));
    });
  });
  await once(server, "listening");
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const parts: unknown[] = [];
  const runner = new SyncWebSocketRunner(address, {}, signal, { silenceMs: 60_000 });
  const outcome = await runner
    .run({} as never, (sets) => {
      parts.push(sets);
      save(sets);
    })
    .then(
      (answer) => answer,
      ({ message, status, ignorable }) => [message, status, ignorable],
    );
  return { outcome, parts };
}

test("a response is only complete as a whole, and the parts before a failure are passed on", async (t) => {
  const answer = { action: "sync_diff", payload: { now: "x" } };
  const status = (status: number) => ({ status, data: {} });
  const failed = (status: number) => ["[SyncWS] Sync transport error", status, false];
  // In turn: a full answer wins over a later 500 and hands over no parts; chunks of one set are
  // joined in order, here 1 and 3 of "a"; a failure without chunks saves nothing; and a closed
  // connection is ignorable.
  const cases = [
    [[chunk("host_set", 1), { status: 200 }, answer, status(500)], { now: "x" }, []],
    [[chunk("a", 1), chunk("b", 2), chunk("a", 3), status(500)], failed(500), [{ a: [1, 3], b: [2] }]],
    [[status(400)], failed(400), []],
    [[], ["[SyncWS] WebSocket connection closed", 500, true], []],
  ] as const;
  for (const [messages, outcome, parts] of cases) {
    assert.deepEqual(await push(t, [...messages]), { outcome, parts });
  }
  const unsaved = await push(t, [chunk("a", 1), status(500)], undefined, () =>
    assert.fail("The disk is full"),
  );
  // The save that threw must not hide the service's own failure.
  assert.deepEqual(unsaved.outcome, failed(500));
  // The signal is aborted before the run starts, so the answer that the server has ready must not
  // be used.
  const cancelled = await push(t, [answer], AbortSignal.abort());
  assert.deepEqual(cancelled.outcome, ["[SyncWS] Request aborted", 500, true]);
});
