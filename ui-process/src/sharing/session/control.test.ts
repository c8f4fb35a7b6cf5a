/*
 * Checks by seeded random play that a host and three guests end with the same view of control.
 * Real APIs and handlers run, but sending a message only puts it in a queue, and `deliver` hands
 * it over later, which lets messages cross. Each run mixes control actions with deliveries, then
 * empties the queues and compares each guest with the host. The seed decides every choice, apart
 * from the random ids, so a failing run can be repeated from the seed in its message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MultiplayerMessage } from "#shared/sharing/messages.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import type { MultiplayerProtocol } from "../transport/multiplayer-protocol.ts";
import {
  handleAcceptControl,
  handleCancelControlRequest,
  handleGiveUpControl,
  handleGrantControl,
  handleRejectControl,
  handleRequestControl,
  handleTakeControlBack,
} from "./control.ts";
import { takeGuestMessage } from "./guest-messages.ts";
import { takeHostMessage } from "./host-messages.ts";
import { MultiplayerMessageSender } from "./message-sender.ts";
import { MultiplayerApi } from "./multiplayer-api.ts";

interface Guest {
  api: MultiplayerApi;
  /**
   * Messages sent but not yet taken, oldest first, one queue for each direction.
   */
  fromHost: MultiplayerMessage[];
  toHost: MultiplayerMessage[];
  connection: DataConnection;
}

const hostPeerId = crypto.randomUUID();

/** The API of somebody in a session whose messages go to `send`. */
function createApi(peerId: string, send: MultiplayerProtocol["sendMessage"], guests: Guest[] = []) {
  const api = new MultiplayerApi();
  const { participantId } = api;
  // The host gets its guests' connections. A guest, created without a list, gets a single open
  // one, its way to the host.
  const others = guests.length > 0 ? guests.map(({ connection }) => connection) : [{ isOpen: true }];
  const protocol = { connections: new Map(Object.entries(others)), sendMessage: send };
  const ids = { participantId, peerId, hostPeerId };
  api.sender = new MultiplayerMessageSender(protocol as unknown as MultiplayerProtocol, ids);
  return api;
}

/** A host with three guests, whose messages wait until they are delivered. */
function startSession() {
  // Each guest is made before the host, because the host's sender needs their connections.
  const guests = Array.from({ length: 3 }, (): Guest => {
    const [peer, toHost]: [string, MultiplayerMessage[]] = [crypto.randomUUID(), []];
    const api = createApi(peer, (message) => void toHost.push(message));
    const metadata = { participantId: api.participantId };
    const connection = { peer, metadata, isOpen: true, charge: () => true } as unknown as DataConnection;
    return { api, fromHost: [], toHost, connection };
  });
  const host = createApi(
    hostPeerId,
    (message, receivers) => {
      // A message joins the queues of its receivers only, as the host may address some guests and
      // not others.
      for (const { connection, fromHost } of guests)
        if (receivers.includes(connection)) fromHost.push(message);
    },
    guests,
  );
  // Everybody starts out knowing all four participants, themselves included, and agreeing that the
  // host has control. Any later difference therefore comes from the messages.
  const everybody = [host, ...guests.map(({ api }) => api)];
  for (const api of everybody) {
    for (const { participantId, sender } of everybody) {
      const isHost = participantId === host.participantId;
      const peerId = sender!.peerId;
      api.addParticipant({ participantId, peerId, username: "", isHost, isControlOwner: isHost });
    }
    api.controlOwnerId = host.participantId;
  }
  return { host, guests };
}

/** Returns whether there was a message. */
function deliver(
  host: MultiplayerApi,
  { api, fromHost, toHost, connection }: Guest,
  isToHost: boolean,
): boolean {
  // Taking from the front keeps the order within one direction. Only messages of different guests
  // or opposite directions can overtake each other.
  const message = (isToHost ? toHost : fromHost).shift();
  if (message && isToHost) takeGuestMessage({ multiplayerApi: host, writeToShell() {} }, message, connection);
  else if (message) takeHostMessage(api, message);
  return message !== undefined;
}

test("all agree on who has control and who asks for it, however their messages cross", () => {
  for (let seed = 1; seed <= 3000; seed++) {
    let state = seed * 7919;
    const draw = <Item>(items: readonly Item[]): Item => {
      // A linear congruential generator. Large products are rounded, but the same way each time,
      // so runs stay repeatable. The lowest eight bits are dropped below because they are the
      // least random. Seed 1 starts at 7919, the first draw makes that 626273788, and shifted and
      // taken modulo 3 it picks the guest at index 1.
      state = (state * 1103515245 + 12345) % 2 ** 31;
      return items[(state >> 8) % items.length]!;
    };
    const { host, guests } = startSession();
    const steps: ((api: MultiplayerApi) => void)[] = [
      // Most crossings begin with a request.
      handleRequestControl,
      handleRequestControl,
      handleRequestControl,
      (api) => handleCancelControlRequest(api, api.controlRequests.get(api.participantId) ?? ""),
      (api) => handleAcceptControl(api, draw([...api.controlRequests.values(), ""])),
      (api) => handleGrantControl(api, draw([...api.participants.keys()])),
      handleRejectControl,
      handleGiveUpControl,
      handleTakeControlBack,
    ];
    // Runs last from 10 to 39 steps; seed 31 gives 11. About half of the steps try a delivery,
    // which does nothing if the queue is empty.
    for (let step = 0; step < 10 + (seed % 30); step++) {
      const guest = draw(guests);
      if (draw([true, false])) deliver(host, guest, draw([true, false]));
      else draw(steps)(draw([host, guest.api]));
    }
    // Delivers one message per turn until no queue holds any, including the answers that
    // deliveries cause. Comparing earlier would find differences that are merely still on their
    // way.
    while (guests.some((guest) => deliver(host, guest, true) || deliver(host, guest, false)));

    for (const { api } of guests) {
      const { participantId } = api;
      // Compares what a guest has to know: the owner, their own request, and the whole list of
      // requests only while they have control. `api` is the guest in both calls, so without
      // control both sides give false there. Sorting leaves out differences in the order of
      // arrival.
      const seen = (from: MultiplayerApi) => [
        from.controlOwnerId,
        from.controlRequests.get(participantId),
        api.hasControl && new Map([...from.controlRequests].sort()),
      ];
      assert.deepEqual(seen(api), seen(host), `seed ${seed}`);
    }
  }
});
