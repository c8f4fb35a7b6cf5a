import type { MultiplayerMessage } from "#shared/sharing/messages.ts";

const markAsStranger = <Person extends { userId?: number; username: string }>(person: Person): Person => ({
  ...person,
  userId: undefined,
  username: `Outside your team: ${person.username}`,
});

/** For a host from outside, who could give anybody in the session the name of one of this user's teammates. */
export function markStrangers(message: MultiplayerMessage, ownParticipantId: string): MultiplayerMessage {
  if (message.type === "peer-connected") return markAsStranger(message);
  if (message.type !== "session-state") return message;
  const mark = (peer: (typeof message.peers)[number]) =>
    peer.participantId === ownParticipantId ? peer : markAsStranger(peer);
  return { ...message, peers: message.peers.map(mark) };
}
