/*
 * Drives the realtime server through raw sockets, which can send what a well-behaved client never
 * would. One team is shared by the subtests, which run in order: tokens and channel rights come
 * first, then who hears of a push, then a reader that stalls. The last one makes bob leave the
 * team and log out, so a subtest that needs him as a member has to come before it.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { test } from "node:test";
import { WebSocket } from "ws";
import { ApiEndpoints } from "#shared/cloud/api-endpoints.ts";
import { MAX_FRAME_BYTES, presenceChannelName, teamChannelName } from "#shared/cloud/realtime.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../../background-process/src/api/test-cloud.ts";

type Frame = Record<string, unknown>;

/** A client that sends whatever it is told, and keeps all that it hears. */
async function openRaw({ address }: { address: string }) {
  // Only the first "http" is replaced, so an https address would become wss.
  const socket = new WebSocket(address.replace("http", "ws") + ApiEndpoints.centrifugoWebsocket);
  const events: Frame[] = [];
  const answers = new EventEmitter();
  // Without a listener, an "error" event would be thrown and end the test run.
  socket.on("error", () => {});
  socket.on("message", (data) => {
    const frame = JSON.parse(String(data));
    // Frames with an event are kept for takeEvents. The others answer a call by its id, and one
    // without a status counts as 200.
    if (frame.event) events.push(frame);
    else answers.emit(String(frame.id), frame.status ?? 200);
  });
  const closed = new Promise((resolve) => socket.on("close", () => resolve("closed")));
  await once(socket, "open");
  let id = 0;
  // Gives the answer's status, or "closed" if the connection ends first, so that a call on a
  // dropped socket does not wait forever.
  const call = (method: string, params: object) => {
    socket.send(JSON.stringify({ id: ++id, method, params }));
    return Promise.race([once(answers, String(id)).then(([status]) => status), closed]);
  };
  /** The events since the last time, once all that was sent before has come. */
  const takeEvents = async () => {
    // Serves as a round trip: a socket keeps its order, so events sent before this answer have
    // been received by then. Emptying the list makes each take start afresh.
    await call("unsubscribe", { channel: "" });
    return events.splice(0).map(({ event, kind, data }) => `${event} ${kind ?? data ?? ""}`.trim());
  };
  return { socket, call, closed, takeEvents };
}

test("the realtime server trusts no client", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const [bob, waiting] = [await team.add("bob"), await team.addWaiting("waiting")];
  const { owner: stranger } = await startTeam(t, service, "stranger");
  const teamId = owner.state.user.team!.id!;
  const [channel, presenceChannel] = [teamChannelName(teamId), presenceChannelName(teamId)];
  const tokenOf = async ({ facade }: Teammate, name: string) =>
    (await facade.api.getSubscriptionToken(name)).token;
  // Asserts each step, so a subtest that expects a refused subscription has to make that call
  // itself.
  const connect = async (user: Teammate, ...channels: string[]) => {
    const client = await openRaw(service);
    assert.equal(await client.call("connect", await user.facade.api.getRealtimeToken()), 200);
    for (const name of channels) {
      assert.equal(await client.call("subscribe", { channel: name, token: await tokenOf(user, name) }), 200);
    }
    return client;
  };

  await t.test("a socket does nothing before it has shown a good token", async (t) => {
    const { call } = await openRaw(service);
    const { token } = await bob.facade.api.getRealtimeToken();
    assert.equal(await call("presence", { channel }), 400);
    // An empty token, a malformed one, one with its leading digits replaced, and one that is good
    // but was issued for a channel.
    for (const wrong of ["", "1.2.3", token.replace(/^\d+/, "1"), await tokenOf(bob, channel)]) {
      assert.equal(await call("connect", { token: wrong }), 401);
    }
    // Only the date is mocked, so sockets and timers run on. At 61 minutes the token is refused,
    // and after the reset the same token is accepted, which shows that its age was the reason.
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 61 * 60_000 });
    assert.equal(await call("connect", { token }), 401);
    t.mock.timers.reset();
    assert.equal(await call("connect", { token }), 200);
    // A socket stays with the user it was opened for: the owner's token is good, but not on bob's
    // connection.
    assert.equal(await call("refresh", await owner.facade.api.getRealtimeToken()), 403);
    assert.equal(await call("refresh", await bob.facade.api.getRealtimeToken()), 200);
    assert.equal(await call("no command", {}), "closed");
  });

  await t.test("who waits or is in another team gets into no channel", async () => {
    for (const user of [waiting, stranger]) {
      await assert.rejects(tokenOf(user, channel), { status: 403 });
      const { call } = await connect(user);
      // Bob's token is genuine, yet it does not let another user in.
      assert.equal(await call("subscribe", { channel, token: await tokenOf(bob, channel) }), 403);
      assert.equal(await call("publish", { channel, data: "" }), 403);
      assert.equal(await call("presence", { channel: presenceChannel }), 403);
    }
    const { call } = await connect(bob, presenceChannel);
    assert.equal(await call("publish", { channel: presenceChannel, data: "" }), 403);
    // The data alone has the maximum size, so the JSON around it takes the frame over the limit.
    assert.equal(await call("publish", { channel, data: "x".repeat(MAX_FRAME_BYTES) }), "closed");
  });

  await t.test("a push is told to the other devices that may read it", async () => {
    const second = await Teammate.signIn(t, service, owner.email);
    // The lists of who was told follow this order. No channels are passed, since notices arrive
    // without a subscription.
    const clients = await Promise.all([owner, second, bob, waiting].map((user) => connect(user)));
    const push = async (tag: object) => {
      const answer = await owner.facade.api.sync({
        tag_set: [{ ...tag, updated_at: "2090-01-01T00:00:00" }],
        last_synced: "",
      });
      const heard = await Promise.all(clients.map((client) => client.takeEvents()));
      return { id: answer.tag_set![0]!.id, told: heard.map((events) => events.includes("notice records")) };
    };
    const { id, told } = await push({ local_id: 1 });
    // The unshared tag concerns just the owner's second device, as the pushing one is left out.
    // Once it is shared, bob hears of it too, also from a later push that does not mention
    // is_shared. The waiting member never does.
    assert.deepEqual(told, [false, true, false, false]);
    assert.deepEqual((await push({ id, is_shared: true })).told, [false, true, true, false]);
    assert.deepEqual((await push({ id })).told, [false, true, true, false]);
  });

  await t.test("a client that stops reading is dropped", async () => {
    const [sender, slow] = [await connect(owner, channel), await connect(bob, channel)];
    // What is published now piles up for this client. How much fits into the buffers on the way is
    // not fixed, so the loop publishes until the sender hears the other leave. The 1000 characters
    // taken off leave room for the JSON around the data.
    slow.socket.pause();
    const data = "x".repeat(MAX_FRAME_BYTES - 1000);
    while (!(await sender.takeEvents()).includes("leave")) await sender.call("publish", { channel, data });
    slow.socket.terminate();
  });

  await t.test("a member who has gone hears nothing more, and an ended session ends its socket", async () => {
    const [sender, gone] = [await connect(owner, channel), await connect(bob, channel)];
    // Fetched while bob is still a member, to show below that a token issued earlier no longer
    // opens the channel.
    const token = await tokenOf(bob, channel);
    await bob.facade.api.leaveTeam();
    await sender.call("publish", { channel, data: "afterwards" });
    // The exact list matters: the message published after he left must not be in it.
    assert.deepEqual(await gone.takeEvents(), ["unsubscribed", "notice account"]);
    assert.equal(await gone.call("subscribe", { channel, token }), 403);
    await bob.facade.logout();
    await gone.closed;
  });
});
