import { err, ok, type Result } from "../result.ts";
import type { VaultRole } from "../vaults/vault-record.ts";

export interface TeamMember {
  /** The membership's id on the server; a member who is only being added has none. */
  id?: number;
  user_id: number;
  role: VaultRole;
}

interface TeamMemberChanges {
  addedMembers: TeamMember[];
  deletedMembers: TeamMember[];
  updatedMembers: TeamMember[];
}

const byUserId = (members: readonly TeamMember[]) =>
  new Map(members.map((member) => [member.user_id, member]));

/** What must change on the server to bring a vault from its previous members to the new ones. */
export function diffTeamMembers(
  previousMembers: readonly TeamMember[],
  newMembers: readonly TeamMember[],
  teamOwnerId: number,
): Result<TeamMemberChanges> {
  const previous = byUserId(previousMembers);
  if (!previous.has(teamOwnerId)) return err(new Error("Team Owner was not found"));
  const next = byUserId(newMembers);

  return ok({
    addedMembers: newMembers.filter(({ user_id }) => !previous.has(user_id)),
    deletedMembers: previousMembers.filter(({ user_id }) => !next.has(user_id)),
    updatedMembers: newMembers.flatMap((member) => {
      const before = previous.get(member.user_id);
      if (!before || before.role === member.role) return [];
      // Without its id the server could not tell whose role changes.
      if (before.id === undefined && member.user_id !== teamOwnerId) return [];
      return { ...member, id: before.id };
    }),
  });
}
