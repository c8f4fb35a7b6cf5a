/*
 * Relays WebRTC signals between the hosts of shared terminals and their guests. The first frame on
 * a socket registers a peer under an id, and each later one is routed by the id it is addressed
 * to. A guest's offer opens a call, which then decides whose replies may come back and whether the
 * guest's candidates are forwarded or held. Peers and calls live in memory and end with their
 * socket; only host ids are stored.
 */
import { randomUUID } from "node:crypto";
import {
  type IncomingSignal,
  type OutgoingSignal,
  outgoingSignal,
  type Registration,
  registration,
  type Signal,
} from "#shared/cloud/signalling.ts";
import { attempt } from "#shared/result.ts";
import type { ServiceParts } from "../service-parts.ts";
import type { ClientSocket } from "../web/client-socket.ts";
import { Refused } from "../web/refused.ts";
import { HostIds } from "./host-ids.ts";
import { Knocks } from "./knocks.ts";
import { SIGNALLING_SCOPE } from "./signalling-handlers.ts";

/** So long a socket may take to register. */
const GREETING_MS = 30_000;
/** What a peer leaves unread beyond this is dropped. Its socket stays, or a guest could cut off its host. */
const MAX_UNSENT_BYTES = 1024 * 1024;
/** Enough for a connection and many ICE restarts. A guest that needs more opens another socket. */
const MAX_GUEST_SIGNALS = 200;
const SEEN_INTERVAL_MS = 60 * 60 * 1000;

interface Host {
  role: "host";
  id: string;
  client: ClientSocket;
  accountId: number;
  deviceId: number;
  knocks: Knocks;
}

/** A data connection that a guest has offered. */
interface Call {
  hostId: string;
  isAnswered: boolean;
  /** What follows the offer reaches only a host that has answered it, and so has let the guest in. */
  held: Signal[];
}

interface Guest {
  role: "participant";
  id: string;
  client: ClientSocket;
  /** Unknown for a guest without an account. */
  accountId: number | undefined;
  deviceId: number | undefined;
  /** By connection id. */
  calls: Map<string, Call>;
  signalCount: number;
}

type Peer = Host | Guest;

/** Lets the guests of a shared terminal find its host. It sees neither the terminal nor who is let in. */
export class SignallingServer {
  readonly #parts: ServiceParts;
  readonly #hostIds: HostIds;
  readonly #loopbackOnly: boolean;
  readonly #peers = new Map<string, Peer>();

  constructor(parts: ServiceParts, { loopbackOnly = false } = {}) {
    this.#parts = parts;
    this.#hostIds = new HostIds(parts.database);
    this.#loopbackOnly = loopbackOnly;
    parts.notices.on("notice", ({ kind, accountId }) => kind === "account" && this.#dropSignedOut(accountId));
  }

  serve(client: ClientSocket): void {
    const { socket } = client;
    let peer: Peer | undefined;
    const greeting = setTimeout(() => socket.terminate(), GREETING_MS);
    client.onFrame(
      (frame) => {
        if (peer) return this.#pass(peer, outgoingSignal.parse(frame));
        peer = this.#register(client, registration.parse(frame));
        clearTimeout(greeting);
        // A host that reconnects with its old id may find its former socket still listed. The
        // newcomer takes over; guests never collide, as their ids are random.
        this.#peers.get(peer.id)?.client.socket.terminate();
        this.#peers.set(peer.id, peer);
        client.admit();
        client.send({ peerId: peer.id });
      },
      ({ status }) => {
        if (!peer) client.send({ status });
        socket.close();
      },
    );
    socket.on("close", () => {
      clearTimeout(greeting);
      // The close of a replaced socket can arrive after its successor was entered under the same
      // id, so only the peer's own entry is removed.
      if (peer && this.#peers.get(peer.id) === peer) this.#peers.delete(peer.id);
    });
  }

  #register(client: ClientSocket, asked: Registration): Peer {
    const { sessions, realtimeTokens } = this.#parts;
    if (asked.role === "participant") {
      // A missing or unknown session is no error here: the guest is registered without an account.
      const session = attempt(() => sessions.find(asked.session ?? ""));
      const { account, deviceId } = session.ok ? session.value : {};
      const known = { accountId: account?.id, deviceId };
      return { role: asked.role, id: randomUUID(), client, ...known, calls: new Map(), signalCount: 0 };
    }
    const { account, deviceId } = realtimeTokens.check(asked.token, SIGNALLING_SCOPE).session;
    const id = this.#hostIds.claim(deviceId, asked.id);
    // Refreshing hourly keeps the id from lapsing after a day while the host is connected.
    // `attempt` keeps a failed write from throwing out of the timer, and `unref` lets the process
    // exit despite it.
    const seen = setInterval(() => attempt(() => this.#hostIds.markAsSeen(id)), SEEN_INTERVAL_MS).unref();
    client.socket.on("close", () => clearInterval(seen));
    return { role: asked.role, id, client, accountId: account.id, deviceId, knocks: new Knocks() };
  }

  #pass(sender: Peer, outgoing: OutgoingSignal): void {
    if (sender.role === "host") return void this.#passToGuest(sender, outgoing);
    // Counted before the signal is looked at, so dropped ones count too. The 200th still passes;
    // the 201st throws, which closes the socket.
    if (++sender.signalCount > MAX_GUEST_SIGNALS) throw new Refused(429, "Too many messages.");
    this.#passToHost(sender, outgoing);
  }

  #passToGuest(host: Host, { to, signal }: OutgoingSignal): void {
    const guest = this.#peers.get(to);
    if (guest?.role !== "participant" || signal.type === "offer") return;
    const call = guest.calls.get(signal.connectionId);
    // Only the host that the guest made this offer to may reply to it.
    if (call?.hostId !== host.id) return;
    this.#send(guest, { from: host.id, userId: host.accountId, signal });
    if (signal.type === "candidate") return;
    // Neither candidate nor answer, so the host has ended the call. Later candidates for it find
    // no entry and are dropped.
    if (signal.type !== "answer") return void guest.calls.delete(signal.connectionId);
    call.isAnswered = true;
    // `splice(0)` empties the list while handing it over in order, so a second answer, after a
    // renewed offer, sends nothing twice.
    for (const held of call.held.splice(0)) this.#sendFrom(guest, host, held);
  }

  #passToHost(guest: Guest, { to, signal }: OutgoingSignal): void {
    const receiver = this.#peers.get(to);
    const host = receiver?.role === "host" ? receiver : undefined;
    const { connectionId } = signal;
    const call = guest.calls.get(connectionId);
    // While a call lasts, its connection id belongs to one host and cannot be used towards
    // another.
    if (call && call.hostId !== to) return;
    if (signal.type === "offer") {
      if (!host) return void this.#send(guest, { from: to, signal: { type: "refusal", connectionId } });
      // A connection that has lost its way offers itself anew.
      if (!call?.isAnswered) {
        if (!host.knocks.allows(guest)) return;
        guest.calls.set(connectionId, { hostId: to, isAnswered: false, held: [] });
      }
      this.#sendFrom(guest, host, signal);
    } else if (!host || !call) return;
    else if (signal.type === "hang-up") {
      guest.calls.delete(connectionId);
      this.#sendFrom(guest, host, signal);
    } else if (signal.type === "candidate") {
      if (call.isAnswered) this.#sendFrom(guest, host, signal);
      else call.held.push(signal);
    }
  }

  /**
   * Sender and account come from the registered peer, never from the frame, so a guest cannot pose
   * as somebody else.
   */
  #sendFrom({ id, accountId }: Guest, host: Host, signal: Signal): void {
    this.#send(host, { from: id, userId: accountId, signal });
  }

  #send({ client }: Peer, incoming: IncomingSignal): void {
    const signal = this.#loopbackOnly ? keepLoopback(incoming.signal) : incoming.signal;
    if (signal && client.socket.bufferedAmount < MAX_UNSENT_BYTES) client.send({ ...incoming, signal });
  }

  #dropSignedOut(accountId: number): void {
    for (const peer of this.#peers.values()) {
      const { deviceId, client } = peer;
      // Guests without an account never match, so `deviceId` is known once it is read. Other
      // devices of the account that still have a session stay connected.
      if (peer.accountId !== accountId || this.#parts.sessions.ofDevice(deviceId!)) continue;
      if (peer.role === "participant") this.#hangUp(peer);
      client.socket.terminate();
    }
  }

  /** What a guest sees does not pass through here, so only the hosts can end it. */
  #hangUp(guest: Guest): void {
    for (const [connectionId, { hostId }] of guest.calls) {
      const host = this.#peers.get(hostId);
      if (host?.role === "host") this.#sendFrom(guest, host, { type: "hang-up", connectionId });
    }
  }
}

const isLoopback = (candidate: string) => ["127.0.0.1", "::1"].includes(candidate.split(" ")[4] ?? "");

function keepLoopback(signal: Signal): Signal | undefined {
  // Undefined tells `#send` to drop the signal altogether, whereas an offer or answer still goes
  // out without its other candidate lines.
  if (signal.type === "candidate") return isLoopback(signal.candidate) ? signal : undefined;
  if (!("sdp" in signal)) return signal;
  const sdp = signal.sdp.replace(/^a=candidate:.*\r?\n/gm, (line) => (isLoopback(line) ? line : ""));
  return { ...signal, sdp };
}
