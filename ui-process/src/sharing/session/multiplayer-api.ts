import { Subject } from "#shared/event-stream.ts";
import type { Participant } from "#shared/state/multiplayer.ts";
import type { MultiplayerMessageSender } from "./message-sender.ts";
import { MultiplayerSessionStats } from "./session-stats.ts";

interface Request {
  participantId: string;
  requestId: string;
}

/** Each is emitted after the API's own fields have changed. */
const createEvents = () => ({
  onParticipantJoined: new Subject<Participant>(),
  onParticipantLeft: new Subject<{ participantId: string }>(),
  /** A guest has learnt who is in the session. */
  onSessionStateUpdate: new Subject<{ peers: Participant[]; controlOwnerId: string }>(),
  onControlRequested: new Subject<Request>(),
  onControlRequestCancelled: new Subject<Request>(),
  onControlRequestsRejected: new Subject<{ authorOfReject?: string }>(),
  onControlGranted: new Subject<{ participantId: string }>(),
  onControlTaken: new Subject<{ previousControlOwnerId: string | undefined }>(),
});

/**
 * Who is in a terminal's shared session, and who may do what. Decisions are made by this, never by the state, which
 * lags behind by a round trip through the main process. It serves the terminal's sessions one after another.
 */
export class MultiplayerApi {
  participantId: string = crypto.randomUUID();
  /** Set while a session runs. */
  sender: MultiplayerMessageSender | undefined;
  #controlOwnerId: string | undefined;
  stats = new MultiplayerSessionStats();
  /** New for each session, so that no listener outlives the one that it was made for. */
  connectionEvents = createEvents();
  /** The shell takes this user's keys from now on, also because the session of their own terminal has ended. */
  readonly onControlGained = new Subject<void>();
  readonly participants = new Map<string, Participant>();
  /** The ids of the waiting requests for control, by participant. */
  readonly controlRequests = new Map<string, string>();
  #lifetime = new AbortController();

  /** Aborted when the session, or the attempt to start or join one, ends. */
  get lifetime(): AbortSignal {
    return this.#lifetime.signal;
  }

  /** The session's id. */
  get hostPeerId(): string | undefined {
    return this.sender?.hostPeerId;
  }

  get isHost(): boolean {
    return this.sender !== undefined && this.sender.peerId === this.hostPeerId;
  }

  get controlOwnerId(): string | undefined {
    return this.#controlOwnerId;
  }

  set controlOwnerId(participantId: string | undefined) {
    const hadControl = this.hasControl;
    this.#controlOwnerId = participantId;
    if (!hadControl && this.hasControl) this.onControlGained.emit();
  }

  get hasControl(): boolean {
    return this.controlOwnerId === this.participantId;
  }

  get canManageControlOwnership(): boolean {
    return this.hasControl || this.isHost;
  }

  findRequester(requestId: string): string | undefined {
    return [...this.controlRequests].find(([, id]) => id === requestId)?.[0];
  }

  addParticipant(participant: Participant): void {
    if (this.participants.has(participant.participantId)) return;
    this.participants.set(participant.participantId, participant);
    this.connectionEvents.onParticipantJoined.emit(participant);
  }

  removeParticipant(participantId: string): void {
    if (!this.participants.delete(participantId)) return;
    const requestId = this.controlRequests.get(participantId);
    if (requestId) this.cancelRequest({ participantId, requestId });
    this.connectionEvents.onParticipantLeft.emit({ participantId });
  }

  /** Returns false for a participant who has control or has asked already. */
  addRequest(request: Request): boolean {
    const { participantId, requestId } = request;
    const isRepeated = this.controlRequests.has(participantId) || this.findRequester(requestId) !== undefined;
    if (isRepeated || participantId === this.controlOwnerId) return false;
    this.controlRequests.set(participantId, requestId);
    this.connectionEvents.onControlRequested.emit(request);
    return true;
  }

  /** Returns false for a request that is not this participant's own. */
  cancelRequest(request: Request): boolean {
    if (this.controlRequests.get(request.participantId) !== request.requestId) return false;
    this.controlRequests.delete(request.participantId);
    this.connectionEvents.onControlRequestCancelled.emit(request);
    return true;
  }

  rejectRequests(authorOfReject?: string): void {
    if (this.controlRequests.size === 0) return;
    this.controlRequests.clear();
    this.connectionEvents.onControlRequestsRejected.emit({ authorOfReject });
  }

  /** Every change of control ends all requests. */
  grantControl(participantId: string): void {
    this.controlOwnerId = participantId;
    this.controlRequests.clear();
    this.connectionEvents.onControlGranted.emit({ participantId });
  }

  takeControl(hostId: string): void {
    const previousControlOwnerId = this.controlOwnerId;
    this.grantControl(hostId);
    this.connectionEvents.onControlTaken.emit({ previousControlOwnerId });
  }

  /** Ends the session. The next one begins under another participant id. */
  dispose(): void {
    const ended = this.#lifetime;
    const wasLockedOut = this.isHost && !this.hasControl;
    this.#lifetime = new AbortController();
    this.participantId = crypto.randomUUID();
    this.sender = undefined;
    this.controlOwnerId = undefined;
    this.stats = new MultiplayerSessionStats();
    this.connectionEvents = createEvents();
    this.participants.clear();
    this.controlRequests.clear();
    if (wasLockedOut) this.onControlGained.emit();
    // Last, because a listener may end the terminal's connection, which calls this again.
    ended.abort();
  }
}
