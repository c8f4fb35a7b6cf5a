/*
 * Holds the signalling sockets on behalf of the windows and relays between them and the service. A
 * registration creates a line, opens its socket and answers with the peer id; after that, incoming
 * signals go to the line's window and outgoing ones find their socket by id. The map of lines is
 * the shared state, and a request, a timeout or the end of a window closes a line by aborting its
 * lifetime.
 */
import { put, select, takeEvery } from "typed-redux-saga";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import {
  closeSignallingSocket,
  registerPeer,
  type SignallingFailure,
  sendSignal,
  signalingConfiguration,
  signallingSocketLost,
  signalReceived,
} from "#shared/actions/signalling.ts";
import { windowDestroyed } from "#shared/actions/windows.ts";
import type { Registration } from "#shared/cloud/signalling.ts";
import { HttpError } from "#shared/errors.ts";
import {
  SERVICE_UNREACHABLE,
  SESSION_ENDED,
  SHARING_DISABLED_BY_TEAM,
} from "#shared/sharing/multiplayer-error.ts";
import { forgetWindowSharing } from "#shared/state/multiplayer.ts";
import { getAllConnections } from "#shared/state/multiplayer-selectors.ts";
import { MULTIPLAYER_REQUEST_TTL } from "#shared/terminal/multiplayer.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { SignallingSocket } from "./signalling-socket.ts";

/**
 * `socket` is set only after the service has accepted the registration; a signal sent before that
 * is dropped.
 */
interface PeerLine {
  windowId: number;
  lifetime: AbortController;
  socket?: SignallingSocket;
}

const refusals: Record<number, string> = {
  401: "Your session has ended. Please sign in again.",
  403: SHARING_DISABLED_BY_TEAM,
  404: SESSION_ENDED,
};

/**
 * A 403 gives `SHARING_DISABLED_BY_TEAM` with `isRefusal` true. A 500, a timeout or a lost socket
 * gives `SERVICE_UNREACHABLE` with `isRefusal` false.
 */
function toFailure(error: unknown): Partial<SignallingFailure> {
  const refusal = error instanceof HttpError ? refusals[error.status] : undefined;
  return { message: refusal ?? SERVICE_UNREACHABLE, isRefusal: refusal !== undefined };
}

export const getSignalingConfiguration = ({ api }: ApiFacade) =>
  api.getSignalingConfiguration(AbortSignal.timeout(MULTIPLAYER_REQUEST_TTL));

/** Holds a socket for each peer of the windows, and passes its signals both ways. */
export function* serveSignalling(facade: ApiFacade): Workflow {
  const { api, dispatch } = facade;
  const lines = new Map<string, PeerLine>();

  // Does nothing for an unknown id. The line is gone by the time the socket reports its end, so a
  // deliberate close is not announced as a loss.
  function close(socketId: string): void {
    lines.get(socketId)?.lifetime.abort();
    lines.delete(socketId);
  }

  async function register(socketId: string, line: PeerLine, role: Registration["role"], id?: string) {
    const { signal } = line.lifetime;
    // Fetched here, so that no token travels through the windows.
    const registration: Registration =
      role === "host"
        ? { type: "register", role, id, ...(await api.getSignalingToken(signal)) }
        : { type: "register", role, session: api.api_token || undefined };
    const address = await api.addresses.getSignalling();
    // If the line was closed during the awaits above, the constructor throws on the aborted signal
    // and no connection is opened.
    const socket = new SignallingSocket(address, api.addresses.agentFor(address), signal);
    const peerId = await socket.register(registration);
    line.socket = socket;
    socket.on("signal", (incoming) => dispatch(signalReceived({ ...incoming, socketId }, line.windowId)));
    // `delete` returns false when `close` has already removed the line, so only an unexpected end
    // is dispatched.
    socket.on("close", () => lines.delete(socketId) && dispatch(signallingSocketLost(socketId)));
    return peerId;
  }

  yield* serveRequests(signalingConfiguration, () => getSignalingConfiguration(facade), toFailure);
  yield* serveRequests(
    registerPeer,
    async ({ socketId, role, id }, { meta }) => {
      const line = { windowId: meta!.windowId!, lifetime: new AbortController() };
      // Entered before anything is awaited, so that a close request or the end of the window can
      // also stop a registration that is under way.
      lines.set(socketId, line);
      // Running out of time aborts the lifetime, which makes the pending registration fail. The
      // timer is cleared after success, as it would otherwise cut a working socket.
      const patience = setTimeout(close, MULTIPLAYER_REQUEST_TTL, socketId);
      try {
        return await register(socketId, line, role, id);
      } catch (error) {
        close(socketId);
        throw error;
      } finally {
        clearTimeout(patience);
      }
    },
    toFailure,
  );
  yield* takeEvery(sendSignal, ({ payload: { socketId, ...signal } }) =>
    lines.get(socketId)?.socket?.send(signal),
  );
  yield* takeEvery(closeSignallingSocket, ({ payload }) => close(payload));
  // Both actions carry a window id as their payload, and one window may have several lines.
  yield* takeEvery(
    [windowDestroyed, forgetWindowSharing],
    ({ payload }: { type: string; payload: number }) => {
      for (const [socketId, { windowId }] of lines) if (windowId === payload) close(socketId);
    },
  );
  // Sessions that run already had their sockets in the process that this one replaces.
  if ((yield* select(getAllConnections)).length > 0) yield* put(signallingSocketLost(undefined));
}
