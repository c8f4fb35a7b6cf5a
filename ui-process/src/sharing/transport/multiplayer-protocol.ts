import type { GuestMetadata, IncomingSignal } from "#shared/cloud/signalling.ts";
import { attempt } from "#shared/result.ts";
import { decodeFrame, type EncodedMessage, encodeCompressed, encodeFrame } from "#shared/sharing/frames.ts";
import {
  type HealthCheckMessage,
  type MultiplayerMessage,
  multiplayerMessage,
} from "#shared/sharing/messages.ts";
import { MultiplayerError, SESSION_ENDED } from "#shared/sharing/multiplayer-error.ts";
import type { SharingContext } from "../sharing-context.ts";
import { DataConnection } from "./data-connection.ts";
import { createHealthMessage, HealthCheckService, SilenceWatch } from "./health-check.ts";
import { SignallingLine } from "./signalling-line.ts";

const connectionEstablishmentTimeout = 30_000;
/** Reading so many bytes costs the host about as much as handling a message. */
const BYTES_A_POINT = 8 * 1024;

interface PeerOptions {
  role: "host" | "participant";
  iceServers: RTCIceServer[];
  /** Its abort closes all connections and leaves the signalling server. No handler is called after it. */
  lifetime: AbortSignal;
  /** The host decides by this, before it answers an offer. */
  admits?(guest: GuestMetadata): boolean;
  onOpen(connection: DataConnection): void;
  onData(message: MultiplayerMessage, connection: DataConnection): void;
  /** A guest answers a ping only once this has settled, which tells the host how far behind its screen is. */
  untilDataIsHandled?(): Promise<unknown>;
  /** Only for a connection that has been open. */
  onClose(connection: DataConnection): void;
  /** The peer cannot go on. Trouble with one guest is never an error of the host. */
  onError(error: MultiplayerError): void;
}

const lengthOf = (frame: unknown): number =>
  typeof frame === "string" ? frame.length : (frame as ArrayBuffer).byteLength;

/** The transport of one shared session: the host has a connection to each guest, and a guest has one to the host. */
export class MultiplayerProtocol {
  readonly line: SignallingLine;
  /** By connection id, including those that are not open yet. */
  readonly connections = new Map<string, DataConnection>();
  readonly #options: PeerOptions;

  constructor(context: SharingContext, options: PeerOptions) {
    const { role, lifetime } = options;
    lifetime.throwIfAborted();
    this.#options = options;
    this.line = new SignallingLine(context, role, lifetime);
    this.line.onSignal.subscribe((incoming) => this.#takeSignal(incoming));
    this.line.onRefused.subscribe((error) => this.#fail(error));
    // An offer that was made without a line has reached nobody.
    this.line.onRestored.subscribe(() => {
      for (const connection of this.connections.values()) connection.restartIceIfFailed();
    });
    lifetime.addEventListener("abort", () => {
      for (const connection of this.connections.values()) connection.close();
    });
  }

  /** Resolves to the id that the service has given this peer. */
  async register(): Promise<string> {
    const peerId = await this.line.open();
    this.#options.lifetime.throwIfAborted();
    return peerId;
  }

  connectToHost(hostPeerId: string, metadata: GuestMetadata): void {
    this.#add(crypto.randomUUID(), hostPeerId, metadata);
  }

  /** An invalid message is not sent. */
  sendMessage(message: MultiplayerMessage, receivers: readonly DataConnection[]): void {
    if (receivers.length === 0 || !multiplayerMessage.safeParse(message).success) return;
    let compressed: EncodedMessage | undefined;
    let plain: string | undefined;
    for (const connection of receivers) {
      if (this.#options.role === "host" && connection.metadata.takesCompressed) {
        compressed ??= encodeCompressed(message);
        connection.send(compressed.frame, compressed.plainLength);
      } else {
        plain ??= encodeFrame(message);
        connection.send(plain);
      }
    }
  }

  #takeSignal({ from, userId, signal }: IncomingSignal): void {
    const { connectionId } = signal;
    let connection = this.connections.get(connectionId);
    if (!connection && signal.type === "offer") {
      // The browser refuses to make more than a few hundred connections.
      const isAdmitted = this.#options.admits?.(signal.metadata);
      if (isAdmitted) attempt(() => this.#add(connectionId, from, { ...signal.metadata, userId }));
      connection = this.connections.get(connectionId);
      if (!connection) return void this.line.send({ to: from, signal: { type: "refusal", connectionId } });
    }
    if (connection && signal.type === "answer") connection.hostUserId = userId;
    // A refused ICE restart only means that the host has not registered again yet.
    const isRefused = signal.type === "refusal" && connection?.isOpen === false;
    if (isRefused) this.#fail(new MultiplayerError(SESSION_ENDED));
    else connection?.takeSignal(from, signal);
  }

  #add(connectionId: string, peer: string, metadata: DataConnection["metadata"]): void {
    const { role, iceServers } = this.#options;
    const connection = new DataConnection({
      connectionId,
      peer,
      metadata,
      iceServers,
      isCaller: role === "participant",
      sendSignal: (to, signal) => this.line.send({ to, signal }),
    });
    this.connections.set(connectionId, connection);
    connection.onClose.subscribe(() => this.connections.delete(connectionId));
    this.#watch(connection);
  }

  #watch(connection: DataConnection): void {
    const { role, lifetime, onOpen, onData, untilDataIsHandled, onClose } = this.#options;
    const isHost = role === "host";
    const closed = new AbortController();
    let wasOpen = false;
    let health: HealthCheckService | undefined;
    let silence: SilenceWatch | undefined;

    const giveUp = () =>
      isHost
        ? connection.close()
        : this.#fail(new MultiplayerError("P2P data connection establishment failed."));
    const patience = setTimeout(giveUp, connectionEstablishmentTimeout);
    const answer = async (ping: HealthCheckMessage) => {
      await untilDataIsHandled?.();
      connection.send(encodeFrame(createHealthMessage(ping)));
    };

    connection.onOpen.subscribe(() => {
      wasOpen = true;
      clearTimeout(patience);
      if (isHost)
        health = new HealthCheckService({
          send: (ping) => connection.send(encodeFrame(ping)),
          onUnhealthy: giveUp,
        });
      else silence = new SilenceWatch(giveUp);
      onOpen(connection);
    });
    connection.onData.subscribe((frame) => {
      // Any frame counts, because in a flood the next ping waits behind megabytes of output.
      silence?.takeSignOfLife();
      const message = decodeFrame(frame, { takesCompressed: !isHost });
      const isAsked = message?.type === "pong" && connection.backlog.takePong(message);
      // What is typed is the session's to judge, since it depends on who has control.
      const isFree = !isHost || isAsked || message?.type === "terminal-input";
      if (!isFree && !connection.charge(1 + lengthOf(frame) / BYTES_A_POINT)) return;
      if (!message) return;
      if ("metadata" in message) onData(message, connection);
      else if (message.type === "ping") void answer(message);
      else health?.takePong();
    });
    const checkHealth = () => health?.triggerHealthCheck();
    connection.onInterrupted.subscribe(checkHealth);
    const { signal } = closed;
    for (const event of ["online", "offline"]) addEventListener(event, checkHealth, { signal });
    (navigator as { connection?: EventTarget }).connection?.addEventListener("change", checkHealth, {
      signal,
    });

    connection.onClose.subscribe(() => {
      closed.abort();
      clearTimeout(patience);
      health?.stop();
      silence?.stop();
      if (lifetime.aborted) return;
      if (wasOpen && !silence?.isLong) onClose(connection);
      else giveUp();
    });
  }

  #fail(error: MultiplayerError): void {
    if (!this.#options.lifetime.aborted) this.#options.onError(error);
  }
}
