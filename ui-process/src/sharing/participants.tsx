import { useSelector } from "react-redux";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import type { Participant, SharedConnection } from "#shared/state/multiplayer.ts";
import { isMember, teamPresenceEffectSelector } from "#shared/state/presence.ts";
import { getLettersForAvatar } from "../kit/avatars/get-letters-for-avatar.ts";
import { getUserColor } from "../kit/avatars/get-user-color.ts";
import { PresenceEffectIcon, type PresenceIconSize } from "../kit/avatars/presence-effect-icon.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { ellipsis } from "../kit/shared-rules.ts";
import { GuestIcon } from "./sharing-icons.ts";

/** A participant as the views show them. */
export interface UIParticipant extends Participant {
  /** Of a teammate who appears under a name. */
  address: string | undefined;
  isYou: boolean;
  /** Set while they ask for control. */
  requestId: string | undefined;
  avatar: string | undefined;
  color: string;
}

/** A teammate appears under the name that the team knows, whatever they have called themselves. */
function mapParticipantToUIParticipant(
  participant: Participant,
  { controlRequests, ownParticipantId }: SharedConnection,
  team: ReturnType<typeof teamPresenceEffectSelector>,
  avatars: ReturnType<typeof avatarsSelector>,
): UIParticipant {
  const { participantId, userId, username } = participant;
  const teammate = team.find((entry) => isMember(entry) && entry.id === userId);
  return {
    ...participant,
    username: teammate ? teammate.userFullName || teammate.username : username,
    address: teammate?.userFullName ? teammate.username : undefined,
    isYou: participantId === ownParticipantId,
    requestId: controlRequests.find((request) => request.participantId === participantId)?.id,
    avatar: getAvatar(avatars, userId),
    color: getUserColor(teammate?.username ?? username, userId ?? 0),
  };
}

export function useParticipants(session: SharedConnection | undefined) {
  const team = useSelector(teamPresenceEffectSelector);
  const avatars = useSelector(avatarsSelector);
  const controlRequests = session?.controlRequests ?? [];
  const members =
    session?.participants.map((each) => mapParticipantToUIParticipant(each, session, team, avatars)) ?? [];
  return {
    members,
    me: members.find(({ isYou }) => isYou),
    controlOwner: members.find(({ isControlOwner }) => isControlOwner),
    /** The others who ask for control, in the order in which they have asked. */
    requesters: controlRequests.flatMap(({ id }) =>
      members.filter((each) => each.requestId === id && !each.isYou),
    ),
  };
}

export type Participants = ReturnType<typeof useParticipants>;

const useStyles = defineStyles()({
  names: { display: "flex", gap: "0.5em", minWidth: 0 },
  name: { minWidth: 0, ...ellipsis },
  // However long the name is, it leaves room for this.
  address: { flexShrink: 0, maxWidth: "100%", opacity: 0.7, ...ellipsis },
});

/** For whoever may get control: people choose their names themselves, and could take a colleague's. */
export function NameWithAddress({
  participant: { username, address },
  className,
}: {
  participant: UIParticipant;
  className?: string;
}) {
  const { classes, cx } = useStyles();
  return (
    <span className={cx(classes.names, className)}>
      <bdi className={classes.name}>{username}</bdi>
      {address && <span className={classes.address}>{address}</span>}
    </span>
  );
}

export function ParticipantAvatar({
  participant,
  size,
}: {
  participant: UIParticipant;
  size: PresenceIconSize;
}) {
  const { userId, username, avatar, color } = participant;
  const letter =
    userId === undefined ? (
      <GuestIcon width="1.2em" height="1.2em" style={{ display: "block" }} />
    ) : (
      getLettersForAvatar({ email: username, fullName: username, letters: 1 })
    );
  return <PresenceEffectIcon size={size} avatar={avatar} color={color} letter={letter} title={username} />;
}
