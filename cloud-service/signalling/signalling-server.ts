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
import type { ClientSocket } from "../server/client-socket.ts";
import { Refused } from "../server/refused.ts";
import type { ServiceParts } from "../service-parts.ts";
import { HostIds } from "./host-ids.ts";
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
}

interface Guest {
  role: "participant";
  id: string;
  client: ClientSocket;
  userId: number | undefined;
  /** The host to which it has made an offer. */
  hostId?: string;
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
      if (peer && this.#peers.get(peer.id) === peer) this.#peers.delete(peer.id);
    });
  }

  #register(client: ClientSocket, asked: Registration): Peer {
    const { sessions, realtimeTokens } = this.#parts;
    if (asked.role === "participant") {
      const session = attempt(() => sessions.find(asked.session ?? ""));
      const userId = session.ok ? session.value.account.id : undefined;
      return { role: asked.role, id: randomUUID(), client, userId, signalCount: 0 };
    }
    const { account, deviceId } = realtimeTokens.check(asked.token, SIGNALLING_SCOPE).session;
    const id = this.#hostIds.claim(deviceId, asked.id);
    const seen = setInterval(() => attempt(() => this.#hostIds.markAsSeen(id)), SEEN_INTERVAL_MS).unref();
    client.socket.on("close", () => clearInterval(seen));
    return { role: asked.role, id, client, accountId: account.id, deviceId };
  }

  #pass(sender: Peer, { to, signal }: OutgoingSignal): void {
    const receiver = this.#peers.get(to);
    if (sender.role === "host") {
      const isOwnGuest = receiver?.role === "participant" && receiver.hostId === sender.id;
      if (isOwnGuest && signal.type !== "offer")
        this.#send(receiver, { from: sender.id, userId: sender.accountId, signal });
      return;
    }
    if (++sender.signalCount > MAX_GUEST_SIGNALS) throw new Refused(429, "Too many messages.");
    if (signal.type === "offer") sender.hostId = to;
    else if (!["candidate", "hang-up"].includes(signal.type) || sender.hostId !== to) return;
    if (receiver?.role === "host") this.#send(receiver, { from: sender.id, userId: sender.userId, signal });
    else if (signal.type === "offer") {
      this.#send(sender, { from: to, signal: { type: "refusal", connectionId: signal.connectionId } });
    }
  }

  #send({ client }: Peer, incoming: IncomingSignal): void {
    const signal = this.#loopbackOnly ? keepLoopback(incoming.signal) : incoming.signal;
    if (signal && client.socket.bufferedAmount < MAX_UNSENT_BYTES) client.send({ ...incoming, signal });
  }

  #dropSignedOut(accountId: number): void {
    for (const peer of this.#peers.values()) {
      const isOfAccount = peer.role === "host" && peer.accountId === accountId;
      if (isOfAccount && !this.#parts.sessions.ofDevice(peer.deviceId)) peer.client.socket.terminate();
    }
  }
}

const isLoopback = (candidate: string) => ["127.0.0.1", "::1"].includes(candidate.split(" ")[4] ?? "");

function keepLoopback(signal: Signal): Signal | undefined {
  if (signal.type === "candidate") return isLoopback(signal.candidate) ? signal : undefined;
  if (!("sdp" in signal)) return signal;
  const sdp = signal.sdp.replace(/^a=candidate:.*\r?\n/gm, (line) => (isLoopback(line) ? line : ""));
  return { ...signal, sdp };
}
