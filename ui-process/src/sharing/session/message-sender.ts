import { getEnvironment } from "#shared/environment/environment.ts";
import { cutContent, toBase64 } from "#shared/sharing/frames.ts";
import type {
  MessageBody,
  MultiplayerMessage,
  MultiplayerMessageMetadata,
  MultiplayerSessionPeer,
} from "#shared/sharing/messages.ts";
import { PROTOCOL_VERSION } from "#shared/sharing/multiplayer-error.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import type { MultiplayerProtocol } from "../transport/multiplayer-protocol.ts";

interface SenderIds {
  participantId: string;
  peerId: string;
  hostPeerId: string;
}

interface ConnectedUser {
  userId: number | undefined;
  participantId: string;
  peerId: string;
  participantUserName: string;
}

/** Stamps the messages of one session with their metadata, and sends them. */
export class MultiplayerMessageSender {
  readonly multiplayerProtocol: MultiplayerProtocol;
  readonly peerId: string;
  readonly hostPeerId: string;
  readonly #participantId: string;

  constructor(multiplayerProtocol: MultiplayerProtocol, { participantId, peerId, hostPeerId }: SenderIds) {
    this.multiplayerProtocol = multiplayerProtocol;
    this.#participantId = participantId;
    this.peerId = peerId;
    this.hostPeerId = hostPeerId;
  }

  get everyone(): DataConnection[] {
    return [...this.multiplayerProtocol.connections.values()].filter(({ isOpen }) => isOpen);
  }

  /** A guest reaches any participant through its one connection. */
  connectionsTo(participantId: string | undefined): DataConnection[] {
    const isHost = this.peerId === this.hostPeerId;
    return this.everyone.filter(({ metadata }) => !isHost || metadata.participantId === participantId);
  }

  sendMessage(body: MessageBody, receivers = this.everyone): void {
    this.#send(body, receivers, this.generateMessageMetadata());
  }

  /** The host announces a guest's arrival and departure in that guest's name. */
  sendUserConnected({ userId, participantId: senderId, peerId, participantUserName }: ConnectedUser): void {
    const body = { type: "peer-connected", userId, username: participantUserName } as const;
    this.#send(body, this.everyone, this.generateMessageMetadata({ senderId, peerId }));
  }

  sendUserDisconnected(senderId: string): void {
    const metadata = this.generateMessageMetadata({ senderId });
    this.#send({ type: "peer-disconnected" }, this.everyone, metadata);
  }

  sendSessionState(peers: MultiplayerSessionPeer[], receivers: DataConnection[]): void {
    this.sendMessage({ type: "session-state", peers }, receivers);
  }

  sendHostSettings(terminalSize: [columns: number, rows: number], receivers: DataConnection[]): void {
    const { platform: os } = getEnvironment();
    this.sendMessage({ type: "host-settings", settings: { os, terminalSize } }, receivers);
  }

  /** Passes a guest's message on unchanged. */
  relay(message: MultiplayerMessage, receivers: DataConnection[]): void {
    this.multiplayerProtocol.sendMessage(message, receivers);
  }

  sendInput(data: string | Uint8Array): void {
    for (const piece of cutContent(data)) {
      const content = typeof piece === "string" ? piece : { base64: toBase64(piece) };
      this.sendMessage({ type: "terminal-input", content });
    }
  }

  /** The host's screen as it is now. */
  sendInitTerminalBufferData(data: string, receivers: DataConnection[]): void {
    this.sendTerminalData(data, "terminal-init-data", receivers);
  }

  sendTerminalData(
    data: string,
    type: "terminal-output" | "terminal-init-data",
    receivers: DataConnection[],
  ): void {
    for (const content of cutContent(data)) this.sendMessage({ type, content }, receivers);
  }

  generateMessageMetadata(
    overrides?: Partial<Pick<MultiplayerMessageMetadata, "senderId" | "peerId">>,
  ): MultiplayerMessageMetadata {
    return {
      messageId: crypto.randomUUID(),
      timestamp: new Date().toISOString(),
      senderId: this.#participantId,
      peerId: this.peerId,
      sessionId: this.hostPeerId,
      version: PROTOCOL_VERSION,
      ...overrides,
    };
  }

  #send(body: MessageBody, receivers: DataConnection[], metadata: MultiplayerMessageMetadata): void {
    this.multiplayerProtocol.sendMessage({ ...body, metadata }, receivers);
  }
}
