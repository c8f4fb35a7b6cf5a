import { cutContent, toBase64 } from "#shared/sharing/frames.ts";
import type {
  MessageBody,
  MultiplayerMessage,
  MultiplayerMessageMetadata,
} from "#shared/sharing/messages.ts";
import { PROTOCOL_VERSION } from "#shared/sharing/multiplayer-error.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import type { Peer } from "../transport/peer.ts";

interface SenderIds {
  participantId: string;
  peerId: string;
  hostPeerId: string;
}

/** Stamps the messages of one session with their metadata, and sends them. */
export class MultiplayerMessageSender {
  readonly peer: Peer;
  readonly peerId: string;
  readonly hostPeerId: string;
  readonly #participantId: string;

  constructor(peer: Peer, { participantId, peerId, hostPeerId }: SenderIds) {
    this.peer = peer;
    this.#participantId = participantId;
    this.peerId = peerId;
    this.hostPeerId = hostPeerId;
  }

  get everyone(): DataConnection[] {
    return [...this.peer.connections.values()].filter(({ isOpen }) => isOpen);
  }

  /** A guest reaches any participant through its one connection. */
  connectionsTo(participantId: string | undefined): DataConnection[] {
    const isHost = this.peerId === this.hostPeerId;
    return this.everyone.filter(({ metadata }) => !isHost || metadata.participantId === participantId);
  }

  /** The host announces a guest's arrival and departure `onBehalfOf` that guest. */
  sendMessage(
    body: MessageBody,
    receivers = this.everyone,
    onBehalfOf?: Partial<Pick<MultiplayerMessageMetadata, "senderId" | "peerId">>,
  ): void {
    const metadata: MultiplayerMessageMetadata = {
      messageId: crypto.randomUUID(),
      timestamp: new Date().toISOString(),
      senderId: this.#participantId,
      peerId: this.peerId,
      sessionId: this.hostPeerId,
      version: PROTOCOL_VERSION,
      ...onBehalfOf,
    };
    this.peer.sendMessage({ ...body, metadata }, receivers);
  }

  /** Passes a guest's message on unchanged. */
  relay(message: MultiplayerMessage, receivers: DataConnection[]): void {
    this.peer.sendMessage(message, receivers);
  }

  sendInput(data: string | Uint8Array): void {
    for (const piece of cutContent(data)) {
      const content = typeof piece === "string" ? piece : { base64: toBase64(piece) };
      this.sendMessage({ type: "terminal-input", content });
    }
  }

  sendTerminalData(
    type: "terminal-output" | "terminal-init-data",
    text: string,
    receivers: DataConnection[],
  ): void {
    for (const content of cutContent(text)) this.sendMessage({ type, content }, receivers);
  }
}
