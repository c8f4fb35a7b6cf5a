/*
 * Keeps teammates informed of this device's live terminals and shows theirs here, over one team
 * channel. `follow` compares each new state with what was last announced and publishes the
 * differences, while messages from teammates update the previews and can start a sharing session.
 * A request to join waits until its owner sends a link, the terminal ends, time runs out or the
 * object is disposed of. The recorded owners decide whose messages about a connection are
 * accepted.
 */
import type { Action } from "#shared/actions/create-action.ts";
import { openMultiplayerTerminal } from "#shared/actions/deep-links.ts";
import type { ClientInfo } from "#shared/cloud/realtime.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { attempt } from "#shared/result.ts";
import { readInviteLink } from "#shared/sharing/invite-link.ts";
import { SESSION_ENDED } from "#shared/sharing/multiplayer-error.ts";
import { type TeamSharingMessage, teamMessage } from "#shared/sharing/team-messages.ts";
import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import {
  addRequestByPotentialParticipant,
  type ConnectionPreview,
  removeConnectionPreview,
  removeRequestByPotentialParticipant,
  startMultiplayerRequest,
  updateConnectionPreview,
} from "#shared/state/multiplayer.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import { MULTIPLAYER_REQUEST_TTL } from "#shared/terminal/multiplayer.ts";
import type { TeamChannel, TeamMessage } from "../realtime/team-channel.ts";
import { findTeamVaultId, type LiveTerminal, liveTerminalsSelector } from "./live-terminals.ts";
import { JOINED_FROM_CARD, joinFailure } from "./open-joined-session.ts";

const NO_ANSWER = "Your teammate's device has not answered. Try again.";

type PayloadOf<Type> = Extract<TeamSharingMessage, { type: Type }>["payload"];

/** This device's part in the team's live terminals, for as long as it is on the team's channel. */
export class TeamSharing {
  readonly #channel: TeamChannel;
  readonly #dispatch: (action: Action) => unknown;
  #state: RootState;
  /**
   * What the team was last told. It is the baseline for the comparison in `follow` and also the
   * list of connections for which no teammate's word is accepted.
   */
  #announced: ReadonlyMap<string, LiveTerminal> = new Map();
  /** By connection id. The state's previews lag behind by a round trip through the main process. */
  readonly #owners = new Map<string, ClientInfo>();
  /** The terminals that the user has asked to join, by connection id. */
  readonly #asked = new Map<string, { windowId: number; expiry: NodeJS.Timeout }>();

  constructor(channel: TeamChannel, state: RootState, dispatch: (action: Action) => unknown) {
    this.#channel = channel;
    this.#state = state;
    this.#dispatch = dispatch;
    channel.on("message", (message) => this.#take(message));
    channel.on("join", () => this.#announceSharedSessions());
    // Compares client ids, not device ids. If a device has reconnected and announced its terminals
    // under a new client id, the late departure of its old client leaves them in place.
    channel.on("leave", ({ clientId }) => {
      for (const [id, owner] of this.#owners) if (owner.clientId === clientId) this.#forget(id);
    });
    // Nothing has been announced yet, so each terminal that is already live counts as new and is
    // published.
    this.follow(state);
  }

  /** Tells the team how this device's live terminals have changed. */
  follow(state: RootState): void {
    const { items, members } = this.#state.vault;
    const haveRightsChanged = state.vault.items !== items || state.vault.members !== members;
    this.#state = state;
    const [former, live] = [this.#announced, liveTerminalsSelector(state)];
    if (live === former) return;
    this.#announced = live;
    // Endings go out before announcements, and to the vault that knew the terminal. After a move
    // from vault 5 to vault 7, vault 5 hears of the end first and vault 7 then hears of the
    // terminal. In the opposite order, a teammate who views both would lose the new mark.
    for (const [connectionId, { hostId, vaultId }] of former) {
      if (live.get(connectionId)?.vaultId === vaultId) continue;
      this.#dispatch(removeConnectionPreview({ connectionId }));
      this.#publish({ type: "live-session-ended", payload: { connectionId, hostId } }, vaultId);
    }
    for (const [connectionId, terminal] of live) {
      const before = former.get(connectionId);
      // The selector builds new objects whenever it recomputes, so comparing references would
      // announce unchanged terminals again.
      if (deepEqual(before, terminal)) continue;
      this.#showPreview(terminal, this.#channel.ownInfo, terminal.windowId);
      // The link goes out only when it is new. When sharing starts, the link changes from
      // undefined to a value and is sent; when a participant joins and the link stays the same,
      // only the new count is sent.
      this.#announceLiveConnection(terminal, {
        withLink: before?.session?.inviteLink !== terminal.session?.inviteLink,
      });
    }
    // Whoever has just been added to a vault has heard nothing of its terminals yet.
    if (haveRightsChanged) this.#announceSharedSessions();
  }

  /** Asks the owner of a live terminal for its link; the session then opens in the given window. */
  sendStartSharingRequest(
    { connectionId, hostId, centrifugeClientId }: ConnectionPreview,
    windowId: number,
  ): void {
    // A second request for the same terminal is ignored while the first is waiting, so there is
    // one timer and one answer for each connection.
    if (this.#asked.has(connectionId)) return;
    const vaultId = findTeamVaultId(allHostsSelector(this.#state), allVaultsSelector(this.#state), hostId);
    if (vaultId === undefined) return void this.#dispatch(joinFailure(SESSION_ENDED));
    const expiry = setTimeout(() => this.#giveUp(connectionId, NO_ANSWER), MULTIPLAYER_REQUEST_TTL);
    this.#asked.set(connectionId, { windowId, expiry });
    this.#dispatch(addRequestByPotentialParticipant({ connectionId, hostId, windowId }));
    const id = crypto.randomUUID();
    // The message goes to the whole vault; the client id in it lets devices other than the owner's
    // ignore it.
    const payload = { id, connectionId, hostId, targetCentrifugeClientId: centrifugeClientId };
    this.#publish({ type: "start-sharing-request", payload }, vaultId);
  }

  dispose(): void {
    // The listeners go first, so that no late message acts on an object that is being shut down.
    // Each waiting request is then ended with a notice, which also clears its timer.
    this.#channel.removeAllListeners();
    for (const connectionId of this.#asked.keys()) this.#giveUp(connectionId, NO_ANSWER);
  }

  #take({ message, info, vaultId }: TeamMessage): void {
    const { data } = teamMessage.safeParse(message);
    // `data` is undefined for a message that does not fit the schema. This client's own messages
    // are skipped too, because `follow` has already shown their previews.
    if (!data || info.clientId === this.#channel.ownInfo.clientId) return;
    switch (data.type) {
      case "live-sessions":
        for (const terminal of data.payload.hosts) this.#remember(terminal, info);
        return;
      case "live-session":
        // A link is used only if its sender may speak for the connection.
        if (this.#remember(data.payload, info)) this.#joinAnnouncedSession(data.payload);
        return;
      case "live-session-ended":
        if (this.#maySpeakFor(data.payload.connectionId, info)) this.#forget(data.payload.connectionId);
        return;
      case "start-sharing-request":
        this.#handleStartSharingRequest(data.payload, vaultId);
    }
  }

  /** A teammate must not be able to end another's mark, nor to answer in their place with a link of their own. */
  #maySpeakFor(connectionId: string, { deviceId }: ClientInfo): boolean {
    if (this.#announced.has(connectionId)) return false;
    // With no owner on record, the sender's own device id stands in and the comparison holds, so
    // the first device to announce a connection becomes its owner. If device A is on record, a
    // message from device B is refused, while one from A under a new client id is accepted.
    return (this.#owners.get(connectionId)?.deviceId ?? deviceId) === deviceId;
  }

  #remember(terminal: PayloadOf<"live-sessions">["hosts"][number], owner: ClientInfo): boolean {
    if (!this.#maySpeakFor(terminal.connectionId, owner)) return false;
    this.#owners.set(terminal.connectionId, owner);
    this.#showPreview(terminal, owner);
    return true;
  }

  #forget(connectionId: string): void {
    this.#owners.delete(connectionId);
    this.#dispatch(removeConnectionPreview({ connectionId }));
    // A request that still waits for this terminal fails now instead of running until its timeout.
    this.#giveUp(connectionId, SESSION_ENDED);
  }

  /**
   * `windowId` is given only for this device's own terminals; a teammate's preview has none.
   */
  #showPreview(
    { connectionId, hostId, participantAmount }: PayloadOf<"live-sessions">["hosts"][number],
    { userId, deviceId, clientId: centrifugeClientId }: ClientInfo,
    windowId?: number,
  ): void {
    const owner = { userId, deviceId, centrifugeClientId, windowId };
    this.#dispatch(updateConnectionPreview({ connectionId, hostId, participantAmount, ...owner }));
  }

  /** The service passes a message on under a vault's id only from a sender who may view that vault. */
  #handleStartSharingRequest(request: PayloadOf<"start-sharing-request">, vaultId: number | undefined): void {
    const terminal = this.#announced.get(request.connectionId);
    const isForThisDevice = request.targetCentrifugeClientId === this.#channel.ownInfo.clientId;
    // The vault under which the request came must be the one that holds the terminal now, so a
    // request sent through its former vault is ignored after a move.
    if (!isForThisDevice || !terminal || terminal.vaultId !== vaultId) return;
    const { session, connectionId, hostId, windowId: targetWindowId } = terminal;
    // Already shared, so the link is sent again: the last announcement may have gone out without
    // it, or before this teammate asked.
    if (session) return void this.#announceLiveConnection(terminal, { withLink: true });
    // The link is announced when the session appears in the state.
    const startSharingSource = "Team Collaboration Request";
    this.#dispatch(
      startMultiplayerRequest.request({ connectionId, hostId, startSharingSource, targetWindowId }),
    );
  }

  #joinAnnouncedSession({ connectionId, inviteLink }: PayloadOf<"live-session">): void {
    // A change in the number of participants is announced without a link. The request then keeps
    // waiting for a message that has one.
    if (!inviteLink) return;
    // The link reaches the whole vault, but it opens only on a device that has asked. The request
    // ends before the link is read, so an unreadable link is reported at once and no timeout
    // notice follows.
    const windowId = this.#endRequest(connectionId);
    if (windowId === undefined) return;
    const link = attempt(() => readInviteLink(inviteLink));
    if (link.ok) {
      // The origin tells `openJoinedSession` not to ask for consent again, since the user has
      // already chosen this terminal.
      const request = { ...link.value, windowId, connectionOrigin: JOINED_FROM_CARD };
      return void this.#dispatch(openMultiplayerTerminal.request(request));
    }
    logger.info("Invalid Multiplayer deeplink", { reason: failureOf(link.error).message });
    this.#dispatch(joinFailure(SESSION_ENDED));
  }

  #giveUp(connectionId: string, reason: string): void {
    // Nothing is shown unless a request was waiting, so the end of a terminal that the user did
    // not ask to join passes quietly.
    if (this.#endRequest(connectionId) !== undefined) this.#dispatch(joinFailure(reason));
  }

  /** Returns the window that has asked, if one has. */
  #endRequest(connectionId: string): number | undefined {
    const request = this.#asked.get(connectionId);
    if (!request) return undefined;
    clearTimeout(request.expiry);
    // Removing the entry lets the user ask for the same terminal again.
    this.#asked.delete(connectionId);
    this.#dispatch(removeRequestByPotentialParticipant({ connectionId }));
    return request.windowId;
  }

  /**
   * A terminal that is not shared goes out as a list of one, without a peer id. A shared one goes
   * out as a `live-session`, which can carry the link and so answer a request.
   */
  #announceLiveConnection(terminal: LiveTerminal, { withLink }: { withLink: boolean }): void {
    const { session, vaultId } = terminal;
    if (!session)
      return void this.#publish({ type: "live-sessions", payload: { hosts: [describe(terminal)] } }, vaultId);
    const inviteLink = withLink ? session.inviteLink : undefined;
    const payload = { ...describe(terminal), peerId: session.peerId, inviteLink };
    this.#publish({ type: "live-session", payload }, vaultId);
  }

  #announceSharedSessions(): void {
    // Sends one message for each vault, so that a vault's viewers get only its own terminals.
    // Three terminals in vaults 5, 5 and 7 make two messages.
    for (const [vaultId, terminals] of Map.groupBy(this.#announced.values(), (each) => each.vaultId)) {
      this.#publish({ type: "live-sessions", payload: { hosts: terminals.map(describe) } }, vaultId);
    }
  }

  /** A failure means that the channel or the vault is lost; everything is announced again on the next subscription. */
  #publish(message: TeamSharingMessage, vaultId: number): void {
    this.#channel.publish(message, vaultId).catch(() => {});
  }
}

/**
 * Picks the fields that go into a list of terminals. The session is left out, so these lists never
 * contain an invite link.
 */
const describe = ({ hostId, connectionId, participantAmount }: LiveTerminal) => ({
  hostId,
  connectionId,
  participantAmount,
});
