import { dispatchRequest } from "#shared/actions/requests.ts";
import { signalingConfiguration } from "#shared/actions/signalling.ts";
import type { GuestMetadata } from "#shared/cloud/signalling.ts";
import { buildInviteLink } from "#shared/sharing/invite-link.ts";
import { PROTOCOL_VERSION, SHARING_DISABLED_BY_TEAM } from "#shared/sharing/multiplayer-error.ts";
import { generatePassword, isSamePassword } from "#shared/sharing/password.ts";
import { renewInviteLink } from "#shared/state/multiplayer.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import {
  isTeamSelector,
  teamMultiplayerSelector,
  userByUserIdSelector,
  userDisplayedNameSelector,
  userIdSelector,
} from "#shared/state/user.ts";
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
import { TeamRights } from "./team-rights.ts";

/** The notice stays until the user closes it, who may have passed the old link on. */
function newLinkNotice(terminalTitle: string, names: readonly string[]) {
  const people = new Intl.ListFormat("en").format(names);
  return addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    variant: "alert",
    title: `"${terminalTitle}" has a new Multiplayer link`,
    message: `Rights in your team have changed, so the old link no longer works.${people && ` Disconnected: ${people}.`}`,
  });
}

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
  /** None while a new one is drawn. */
  let password: string | undefined = await generatePassword();
  const rights = new TeamRights(host.id, store.getState());
  let guestCount = 0;

  function admits({ participantId, password: given }: GuestMetadata): boolean {
    const isInUse =
      participantId === api.participantId ||
      [...protocol.connections.values()].some(({ metadata }) => metadata.participantId === participantId);
    return password !== undefined && isSamePassword(given, password) && !isInUse;
  }

  function stopWith(reason: string): void {
    api.dispose();
    store.dispatch(failureNotice("Multiplayer has stopped", reason));
  }

  function findTeammate({ metadata: { userId } }: DataConnection) {
    return rights.isOfTeam(userId) ? userByUserIdSelector(store.getState(), userId) : undefined;
  }

  function onParticipantChannelOpen(guest: DataConnection): void {
    const { participantId, userId: accountId } = guest.metadata;
    const peerId = guest.peer;
    if (accountId !== undefined) rights.noteGuest(accountId);
    // Only the team says who is a teammate. Anybody else could take a teammate's name.
    const teammate = findTeammate(guest);
    const userId = teammate?.user_id;
    const username = teammate ? teammate.full_name || teammate.email : `Guest ${++guestCount}`;
    feed.add(guest);
    sender.sendUserConnected({ userId, participantId, peerId, participantUserName: username });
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
    onError: ({ message }) => stopWith(message),
  });
  const peerId = await protocol.register();
  const { participantId } = api;
  const sender = new MultiplayerMessageSender(protocol, { participantId, peerId, hostPeerId: peerId });
  const feed = new ScreenFeed(terminalApi, sender);
  lifetime.addEventListener("abort", () => feed.dispose());
  api.sender = sender;
  api.controlOwnerId = participantId;

  const linkWith = (password: string) =>
    buildInviteLink(address, { peerId, terminalTitle, connectionId, version: PROTOCOL_VERSION, password });
  const inviteLink = linkWith(password);
  const state = store.getState();
  registerEstablishedSession(bridge, {
    inviteLink,
    terminalConnectionId: connectionId,
    hostId: host.id ?? undefined,
    userId: userIdSelector(state),
    username: userDisplayedNameSelector(state) ?? "",
  });

  /** The team's rights have changed. Whoever has lost one leaves, and the link that they know ends. */
  async function followRights(): Promise<void> {
    if (lifetime.aborted) return;
    const state = store.getState();
    if (isTeamSelector(state) && teamMultiplayerSelector(state) === false)
      return stopWith(SHARING_DISABLED_BY_TEAM);
    const lost = rights.update(state);
    if (lost.length === 0) return;
    password = undefined;
    // Nobody knows who the guests from outside are: one of them may be the very person who has just left the team.
    const leaving = [...protocol.connections.values()].filter(
      ({ metadata: { userId } }) => !rights.isOfTeam(userId) || lost.includes(userId!),
    );
    const names = leaving.flatMap(
      ({ metadata }) => api.participants.get(metadata.participantId)?.username ?? [],
    );
    for (const guest of leaving) guest.close();

    const renewed = await generatePassword();
    if (lifetime.aborted) return;
    password = renewed;
    store.dispatch(renewInviteLink({ sessionId: peerId, inviteLink: linkWith(renewed) }));
    sender.sendMessage({ type: "link-renewed", password: renewed });
    store.dispatch(newLinkNotice(terminalTitle, names));
  }
  lifetime.addEventListener(
    "abort",
    store.subscribe(() => void followRights()),
  );

  return { sessionId: peerId, inviteLink };
}
