import { dispatchRequest } from "#shared/actions/requests.ts";
import { signalingConfiguration } from "#shared/actions/signalling.ts";
import type { GuestMetadata } from "#shared/cloud/signalling.ts";
import { buildInviteLink } from "#shared/sharing/invite-link.ts";
import { PROTOCOL_VERSION } from "#shared/sharing/multiplayer-error.ts";
import { generatePassword, isSamePassword } from "#shared/sharing/password.ts";
import { isMember, teamPresenceEffectSelector } from "#shared/state/presence.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { userDisplayedNameSelector, userIdSelector } from "#shared/state/user.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import { MultiplayerProtocol } from "../transport/multiplayer-protocol.ts";
import { toMultiplayerError } from "../transport/signalling-line.ts";
import { handleTakeControlBack } from "./control.ts";
import { takeGuestMessage } from "./guest-messages.ts";
import { MultiplayerMessageSender } from "./message-sender.ts";
import type { MultiplayerShellBridge } from "./multiplayer-shell-bridge.ts";
import { registerEstablishedSession } from "./register-established-session.ts";
import { ScreenFeed } from "./screen-feed.ts";

/** Shares a terminal until `lifetime`, that of its API, ends. */
export async function startMultiplayerByHost(
  bridge: MultiplayerShellBridge,
  { title: terminalTitle, connectionId, host }: TerminalRecord,
  lifetime: AbortSignal,
): Promise<{ sessionId: string; inviteLink: string }> {
  const { multiplayerApi: api, context, terminalApi } = bridge;
  const { store, runner } = context;
  const { address, iceServers } = await dispatchRequest(runner, signalingConfiguration, undefined).catch(
    (failure) => Promise.reject(toMultiplayerError(failure)),
  );
  const password = await generatePassword();
  let guestCount = 0;
  const getGuestUsername = () => `Guest ${++guestCount}`;

  function admits({ participantId, password: given }: GuestMetadata): boolean {
    const isInUse =
      participantId === api.participantId ||
      [...protocol.connections.values()].some(({ metadata }) => metadata.participantId === participantId);
    return isSamePassword(given, password) && !isInUse;
  }

  function onParticipantChannelOpen(guest: DataConnection): void {
    const { participantId, userId, username: ownName } = guest.metadata;
    const peerId = guest.peer;
    // Without an account a guest could call themselves anything, such as a teammate's name.
    const username = (userId !== undefined && ownName) || getGuestUsername();
    const teammate = teamPresenceEffectSelector(store.getState()).find(
      (each) => isMember(each) && each.id === userId,
    );
    feed.add(guest);
    sender.sendUserConnected({
      userId: teammate?.id,
      participantId,
      peerId,
      participantUserName: username,
    });
    api.addParticipant({ participantId, peerId, userId, username, isHost: false, isControlOwner: false });
    const peers = [...api.participants.values()].map((each) => ({
      ...each,
      isControlOwner: each.participantId === api.controlOwnerId,
    }));
    sender.sendSessionState(peers, [guest]);
  }

  function onParticipantChannelClose({ metadata: { participantId } }: DataConnection): void {
    api.removeParticipant(participantId);
    sender.sendUserDisconnected(participantId);
    if (api.controlOwnerId === participantId) handleTakeControlBack(api);
  }

  const protocol: MultiplayerProtocol = new MultiplayerProtocol(context, {
    role: "host",
    iceServers,
    lifetime,
    admits,
    onOpen: onParticipantChannelOpen,
    onData: (message, guest) => takeGuestMessage(bridge, message, guest),
    onClose: onParticipantChannelClose,
    onError({ message }) {
      api.dispose();
      store.dispatch(failureNotice("Multiplayer has stopped", message));
    },
  });
  const peerId = await protocol.register();
  const { participantId } = api;
  const sender = new MultiplayerMessageSender(protocol, { participantId, peerId, hostPeerId: peerId });
  const feed = new ScreenFeed(terminalApi, sender);
  lifetime.addEventListener("abort", () => feed.dispose());
  api.sender = sender;
  api.controlOwnerId = participantId;

  const link = { peerId, terminalTitle, connectionId, version: PROTOCOL_VERSION, password };
  const inviteLink = buildInviteLink(address, link);
  const state = store.getState();
  registerEstablishedSession(bridge, {
    inviteLink,
    terminalConnectionId: connectionId,
    hostId: host.id ?? undefined,
    userId: userIdSelector(state),
    username: userDisplayedNameSelector(state) ?? "",
  });
  return { sessionId: peerId, inviteLink };
}
