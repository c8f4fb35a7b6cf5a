import type { GuestMetadata, Signal } from "#shared/cloud/signalling.ts";
import { Subject } from "#shared/event-stream.ts";
import { Allowance } from "#shared/sharing/allowance.ts";
import { encodeFrame } from "#shared/sharing/frames.ts";
import { Backlog } from "./backlog.ts";

/** What a guest may make the host do, besides the typing of whoever has control. */
const WORK_A_MINUTE = 300;

interface DataConnectionInit {
  connectionId: string;
  /** The other end's peer id. */
  peer: string;
  /** Who the guest is. Only the host has a `userId`, which the service has added. */
  metadata: GuestMetadata & { userId?: number };
  isCaller: boolean;
  iceServers: RTCIceServer[];
  sendSignal(to: string, signal: Signal): void;
}

/** One reliable, ordered channel between a guest and the host. */
export class DataConnection {
  readonly connectionId: string;
  readonly peer: string;
  readonly metadata: DataConnectionInit["metadata"];
  readonly backlog = new Backlog();
  /** Only a guest knows this: the host's account, as the service has named it. */
  hostUserId: number | undefined;
  readonly onOpen = new Subject<void>();
  readonly onData = new Subject<unknown>();
  /** The path to the other end is lost, and may come back. */
  readonly onInterrupted = new Subject<void>();
  /** Emits once, whichever end has closed it. */
  readonly onClose = new Subject<void>();
  readonly #peerConnection: RTCPeerConnection;
  readonly #channel: RTCDataChannel;
  readonly #init: DataConnectionInit;
  readonly #allowance = new Allowance(WORK_A_MINUTE);
  /** Where signals go: a guest that has registered again has a new address. */
  #address: string;
  #isClosed = false;

  constructor(init: DataConnectionInit) {
    ({ connectionId: this.connectionId, peer: this.peer, metadata: this.metadata } = init);
    this.#init = init;
    this.#address = init.peer;
    const peerConnection = new RTCPeerConnection({ iceServers: init.iceServers });
    const channel = peerConnection.createDataChannel("terminal", { negotiated: true, id: 0 });
    this.#peerConnection = peerConnection;
    this.#channel = channel;

    channel.binaryType = "arraybuffer";
    channel.onopen = () => this.onOpen.emit();
    channel.onmessage = ({ data }) => this.onData.emit(data);
    channel.onclose = () => this.close();
    // An honest peer opens no channel besides the agreed one.
    peerConnection.ondatachannel = () => this.close();
    peerConnection.onicecandidate = ({ candidate: found }) => {
      if (!found?.candidate) return;
      const { connectionId } = this;
      this.#signal({
        type: "candidate",
        connectionId,
        candidate: found.candidate,
        sdpMid: found.sdpMid ?? "0",
      });
    };
    peerConnection.oniceconnectionstatechange = () => {
      const { iceConnectionState: state } = peerConnection;
      if (state === "disconnected" || state === "failed") this.onInterrupted.emit();
      if (state === "failed") this.restartIceIfFailed();
    };
    if (init.isCaller) this.#offer();
  }

  get isOpen(): boolean {
    return this.#channel.readyState === "open";
  }

  /**
   * A frame that is refused ends the connection, because the other end would go on with a gap. The length without
   * compression tells how much the other end has to draw.
   */
  send(frame: string | Uint8Array<ArrayBuffer>, plainLength = frame.length): void {
    if (!this.isOpen) return;
    try {
      // The types know a method for each kind, and none for both.
      this.#channel.send(frame as string);
      const ping = this.backlog.add(plainLength);
      if (ping) this.#channel.send(encodeFrame(ping));
    } catch {
      // Later, so that the sender is not interrupted in the middle of its own change.
      queueMicrotask(() => this.close());
    }
  }

  takeSignal(from: string, signal: Signal): void {
    const peerConnection = this.#peerConnection;
    const { connectionId } = this;
    if (signal.type === "hang-up") {
      this.close();
    } else if (signal.type === "candidate") {
      // One path that cannot be used leaves the others.
      peerConnection.addIceCandidate(signal).catch(() => {});
    } else if (signal.type === "answer") {
      // It may answer an offer that a newer one has replaced.
      peerConnection.setRemoteDescription(signal).catch(() => {});
    } else if (signal.type === "offer") {
      this.#address = from;
      peerConnection
        .setRemoteDescription(signal)
        .then(() => this.#describe())
        .then((sdp) => this.#signal({ type: "answer", connectionId, sdp }))
        .catch(() => this.close());
    }
  }

  /** Only the guest makes offers. */
  restartIceIfFailed(): void {
    const isLost = ["disconnected", "failed"].includes(this.#peerConnection.iceConnectionState);
    if (!this.#init.isCaller || !isLost) return;
    this.#peerConnection.restartIce();
    this.#offer();
  }

  /** Closes the connection to a guest that makes too much work, and then returns false. */
  charge(points: number): boolean {
    if (!this.#isClosed && !this.#allowance.spend(points)) this.close();
    return !this.#isClosed;
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#channel.onmessage = null;
    this.#peerConnection.close();
    this.onClose.emit();
  }

  /** If it fails, the time limit for connecting ends the attempt. */
  #offer(): void {
    const { connectionId, metadata } = this;
    this.#describe().then(
      (sdp) => this.#signal({ type: "offer", connectionId, sdp, metadata }),
      () => {},
    );
  }

  async #describe(): Promise<string> {
    await this.#peerConnection.setLocalDescription();
    return this.#peerConnection.localDescription!.sdp;
  }

  #signal(signal: Signal): void {
    if (!this.#isClosed) this.#init.sendSignal(this.#address, signal);
  }
}
