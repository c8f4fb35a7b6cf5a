import { type Avatar, getAvatar } from "#shared/state/avatars.ts";
import { isActiveTeamMember, isMember, type PresenceEntry } from "#shared/state/presence.ts";
import { getUserColor } from "../kit/index.ts";

/** The props of a person's `PresenceEffectIconWithEmail`. Inside a shared terminal nobody is marked as active. */
export function getIconProps(entry: PresenceEntry, avatars: readonly Avatar[], fromCollaboration = false) {
  return {
    email: entry.username,
    fullName: entry.userFullName,
    avatar: getAvatar(avatars, entry.id),
    // An invited person is grey until they join.
    color: isMember(entry) ? getUserColor(entry.username, entry.id) : "var(--dark-grey-7)",
    isActive: isActiveTeamMember(entry) && !fromCollaboration,
  };
}
