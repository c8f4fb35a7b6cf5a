import type { IncomingSignal, OutgoingSignal, SignallingConfiguration } from "../cloud/signalling.ts";
import type { Failure } from "../failure.ts";
import { createAction, createDirectedAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

// A page cannot reach the cloud service, so the background process holds the signalling sockets of its peers.

export interface SignallingFailure extends Failure {
  /** The service has said no; asking again would not help. */
  isRefusal: boolean;
}

export const signalingConfiguration = createRequest<void, SignallingConfiguration>("SIGNALING_CONFIGURATION");

/** The window draws `socketId`. The answer is the peer's id. */
export const registerPeer = createRequest<
  { socketId: string; role: "host" | "participant"; id?: string },
  string
>("REGISTER_PEER");

export const sendSignal = createDirectedAction<OutgoingSignal & { socketId: string }>("SEND_SIGNAL");
export const signalReceived = createDirectedAction<IncomingSignal & { socketId: string }>("SIGNAL_RECEIVED");
export const closeSignallingSocket = createAction<string>("CLOSE_SIGNALLING_SOCKET");
/** Without an id, all are lost: the background process has been restarted. */
export const signallingSocketLost = createAction<string | undefined>("SIGNALLING_SOCKET_LOST");
