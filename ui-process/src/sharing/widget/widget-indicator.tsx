/*
 * Picks one of five signs for a shared terminal, the first that applies. A request that the user
 * may decide on outranks the user's own pending request, which outranks the person in control. If
 * none of these holds, the avatars of the members are shown, or a plain icon for fewer than two.
 */
import type { TabWidget } from "#shared/state/multiplayer.ts";
import { PresenceEffectIcon, VISIBLE_TEAM_SIZE_LIMIT } from "../../kit/avatars/presence-effect-icon.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { multiplayerColors } from "../multiplayer-colors.ts";
import { ParticipantAvatar, type Participants } from "../participants.tsx";
import { BellIcon, KeyboardIcon, SharingIcon } from "../sharing-icons.ts";

interface WidgetIndicatorProps {
  state: TabWidget["state"];
  participants: Participants;
  /** A request has come in that the user has not looked at. */
  isUrgent: boolean;
}

/** A shared terminal's state at a glance: who is there, who types and who asks to. */
export function WidgetIndicator({ state, participants, isUrgent }: WidgetIndicatorProps) {
  const { members, me, controlOwner, requesters } = participants;
  // Others are not shown requests, as they cannot answer them. The last one in the list is taken;
  // an empty list gives undefined and falls through to the signs below.
  const requester = me?.isHost || me?.isControlOwner ? requesters.at(-1) : undefined;
  if (requester) {
    return (
      <>
        <ParticipantAvatar participant={requester} size="extraSmall" />
        <BellIcon style={isUrgent ? { color: multiplayerColors.accent } : undefined} />
      </>
    );
  }
  if (state === "requesting-control") {
    return (
      <>
        <CircularProgress size={10} />
        <KeyboardIcon />
      </>
    );
  }
  // The state alone is not enough: without a matching participant there is no avatar to draw, and
  // the member list is shown instead.
  if (controlOwner && (state === "you-control-owner" || state === "member-control-owner")) {
    return (
      <>
        <ParticipantAvatar participant={controlOwner} size="extraSmall" />
        {state === "you-control-owner" && "You"}
        <KeyboardIcon />
      </>
    );
  }
  if (members.length < 2) return <SharingIcon />;
  // How many members do not fit. With a limit of 3, five members would give three avatars and a
  // tile with 2, while two members would give -1 and no tile. `slice` makes a copy, so reversing
  // it leaves `members` in order.
  const others = members.length - VISIBLE_TEAM_SIZE_LIMIT;
  return (
    <span style={{ display: "flex" }}>
      {members
        .slice(0, VISIBLE_TEAM_SIZE_LIMIT)
        .reverse()
        .map((member) => (
          <ParticipantAvatar key={member.participantId} participant={member} size="extraSmall" />
        ))}
      {others > 0 && <PresenceEffectIcon size="extraSmall" color="var(--dark-grey-4)" letter={others} />}
    </span>
  );
}
