/*
 * Drives the signalling server through real sockets, with ada as owner of a team and bob outside
 * it. The subtests share one cloud, and each registers its own hosts and guests. Silence cannot be
 * awaited, so a dropped signal is shown by sending something afterwards that does get a reply and
 * checking that this comes next. The last subtest changes ada's team and logs bob out, so it has
 * to stay behind those that need their tokens.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { modifyTeam } from "#shared/actions/team.ts";
import { startRestartableCloud } from "#testing/sharing.ts";
import { registerAt } from "#testing/signalling-client.ts";
import { startTeam, Teammate } from "#testing/team.ts";

/**
 * Guests may all reuse this id, because the server keeps calls separately for each guest.
 */
const connectionId = crypto.randomUUID();
const metadata = { participantId: crypto.randomUUID(), username: "", password: "secret" };
const offer = { type: "offer", connectionId, sdp: "v=0\r\n", metadata };
const answer = { type: "answer", connectionId, sdp: "v=0\r\n" };
/**
 * The address is the fifth field when split at spaces, which is where the server looks for it.
 */
const candidateAt = (address: string) => ({
  type: "candidate",
  connectionId,
  candidate: `candidate:1 1 udp 1 ${address} 9 typ host`,
  sdpMid: "0",
});

test("the signalling server", async (t) => {
  const cloud = await startRestartableCloud(t);
  const { owner: ada } = await startTeam(t, cloud, "ada");
  const bob = await Teammate.signUp(t, cloud, "bob");
  const tokenOf = ({ facade }: Teammate) => facade.api.getSignalingToken(t.signal);
  const hostOf = async (user: Teammate, id?: string) =>
    registerAt(t, cloud, { role: "host", id, ...(await tokenOf(user)) });
  const newGuest = (session?: string) => registerAt(t, cloud, { role: "participant", session });

  await t.test("takes as a host only who shows a signalling token of the last ten minutes", async (t) => {
    const { api } = ada.facade;
    // The second and third are valid tokens for other purposes, and must not register a host
    // either.
    for (const token of ["", api.api_token, (await api.getRealtimeToken()).token]) {
      assert.equal((await registerAt(t, cloud, { role: "host", token })).status, 401);
    }
    const token = await tokenOf(ada);
    // The token is issued before the clock moves, so it is one millisecond older than its lifetime
    // of ten minutes.
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 10 * 60_000 + 1 });
    assert.equal((await registerAt(t, cloud, { role: "host", ...token })).status, 401);
  });

  await t.test("names the sender and their account itself", async () => {
    const host = await hostOf(ada);
    // Only the first guest has a valid session. An invented one is treated like none: the guest
    // gets in, but its signals carry no userId, whatever the frame claims.
    for (const [session, userId] of [[bob.facade.api.api_token, bob.userId], ["made up"], []] as const) {
      const guest = await newGuest(session);
      const claimed = { ...offer, metadata: { ...metadata, userId: ada.userId } };
      guest.send({ to: host.peerId, from: host.peerId, userId: ada.userId, signal: claimed });
      assert.deepEqual(await host.next(), { from: guest.peerId, ...(userId && { userId }), signal: offer });
    }
  });

  await t.test("passes signals only between a host and a guest that has made it an offer", async () => {
    const [host, otherHost, guest, stranger] = [
      await hostOf(ada),
      await hostOf(bob),
      await newGuest(),
      await newGuest(),
    ];
    // The refusal proves that the service has dealt with what was sent before it.
    stranger.send({ to: host.peerId, signal: candidateAt("127.0.0.1") });
    stranger.send({ to: guest.peerId, signal: offer });
    assert.equal((await stranger.next()).signal.type, "refusal");
    guest.send({ to: host.peerId, signal: offer });
    assert.equal((await host.next()).from, guest.peerId);
    // The guest made its offer to the other host, so this answer is dropped, as is an offer from
    // any host. The rubbish closes the socket, which proves that both frames before it were
    // handled.
    otherHost.send({ to: guest.peerId, signal: answer });
    otherHost.send({ to: host.peerId, signal: offer });
    otherHost.send("rubbish");
    await otherHost.closed;

    // This candidate is dropped and the answer loses its candidate line, because neither address
    // is loopback. The next thing the guest gets is therefore the plain answer.
    host.send({ to: guest.peerId, signal: candidateAt("192.0.2.1") });
    host.send({
      to: guest.peerId,
      signal: { ...answer, sdp: `v=0\r\na=${candidateAt("192.0.2.1").candidate}\r\n` },
    });
    assert.deepEqual(await guest.next(), { from: host.peerId, userId: ada.userId, signal: answer });
    guest.send({ to: host.peerId, signal: candidateAt("127.0.0.1") });
    assert.deepEqual(await host.next(), { from: guest.peerId, signal: candidateAt("127.0.0.1") });
  });

  await t.test("lets a stranger bother a host only so often, which keeps nobody else out", async (t) => {
    const host = await hostOf(ada);
    const [stranger, teammate] = [await newGuest(), await newGuest(bob.facade.api.api_token)];
    // With this clock standing still, the time that the loop takes cannot alter the count of 60.
    const now = performance.now();
    t.mock.method(performance, "now", () => now);
    // The 90 offers and 90 candidates make 180 signals, and the offer below makes 181, so the
    // stranger stays under the limit of 200 for one socket. Of the offers 60 reach the host and 30
    // vanish without a reply.
    for (let count = 0; count < 90; count++) {
      const call = { connectionId: crypto.randomUUID() };
      stranger.send({ to: host.peerId, signal: { ...offer, ...call } });
      stranger.send({ to: host.peerId, signal: { ...candidateAt("127.0.0.1"), ...call } });
    }
    stranger.send({ to: crypto.randomUUID(), signal: offer });
    assert.equal((await stranger.next()).signal.type, "refusal");
    teammate.send({ to: host.peerId, signal: offer });
    const knocks = [];
    // The loop ends by taking the teammate's offer off the queue, so the next frame is what the
    // answer releases.
    for (let next = await host.next(); next.from === stranger.peerId; next = await host.next()) {
      knocks.push(next.signal);
    }
    assert.equal(knocks.length, 60);
    // What follows an offer waits until the host has let its sender in.
    const { connectionId } = knocks[7];
    host.send({ to: stranger.peerId, signal: { ...answer, connectionId } });
    assert.deepEqual((await host.next()).signal, { ...candidateAt("127.0.0.1"), connectionId });
  });

  await t.test("cuts off a guest that sends too much", async () => {
    const [large, busy] = [await newGuest(), await newGuest()];
    const to = crypto.randomUUID();
    large.send({ to, signal: { ...offer, sdp: "x".repeat(64 * 1024) } });
    // The bound is inclusive: 201 signals are sent, one more than a guest may. They count although
    // nobody has the id they are addressed to.
    for (let count = 0; count <= 200; count++) busy.send({ to, signal: offer });
    await Promise.all([large.closed, busy.closed]);
  });

  await t.test("keeps a host's id for that device, over a restart and for a day", async (t) => {
    const { peerId } = await hostOf(ada);
    await cloud.stop();
    await cloud.start();
    // The first request may still meet a connection to the former service.
    for (const { facade } of [ada, bob]) await facade.api.getSignalingConfiguration(t.signal);
    // An id held by another device and one that never existed get the same 404.
    assert.equal((await hostOf(bob, peerId)).status, 404);
    assert.equal((await hostOf(ada, crypto.randomUUID())).status, 404);
    assert.equal((await hostOf(ada, peerId)).peerId, peerId);
    // An id is remembered for 24 hours after it was last seen, so after 25 it is gone even for its
    // own device.
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 25 * 3_600_000 });
    assert.equal((await hostOf(ada, peerId)).status, 404);
  });

  await t.test("hangs up for a guest whose device is signed out", async () => {
    const carol = await Teammate.signUp(t, cloud, "carol");
    const { api } = carol.facade;
    const [host, guest] = [await hostOf(ada), await newGuest(api.api_token)];
    // The offer creates the call, and only hosts with a call from this guest are told of the
    // hang-up.
    guest.send({ to: host.peerId, signal: offer });
    await host.next();
    await api.logout(api.api_token);
    const sender = { from: guest.peerId, userId: carol.userId };
    assert.deepEqual(await host.next(), { ...sender, signal: { type: "hang-up", connectionId } });
    await guest.closed;
  });

  await t.test(
    "gives no token while the team has Multiplayer off, and drops a host that logs out",
    async () => {
      await ada.ask(modifyTeam, { realtime_collaboration: false });
      await assert.rejects(tokenOf(ada), { status: 403 });
      // Bob still gets a token, because the setting is looked up in the team of whoever asks.
      const host = await hostOf(bob);
      await bob.facade.api.logout(bob.facade.api.api_token);
      await host.closed;
    },
  );
});
