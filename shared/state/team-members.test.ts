import assert from "node:assert/strict";
import { test } from "node:test";
import { unwrap } from "../result.ts";
import { diffTeamMembers, type TeamMember } from "./team-members.ts";

const member = (user_id: number, role: TeamMember["role"], id?: number) => ({ user_id, role, id });
const ownerId = 1;

test("a diff of vault members identifies each by their membership id", () => {
  const previous = [
    member(ownerId, "Owner", 10),
    member(2, "Editor", 20),
    member(3, "Editor", 30),
    member(4, "Member"),
  ];
  const next = [member(ownerId, "Editor"), member(2, "Member"), member(5, "Editor"), member(4, "Editor")];
  assert.deepEqual(unwrap(diffTeamMembers(previous, next, ownerId)), {
    addedMembers: [member(5, "Editor")],
    deletedMembers: [member(3, "Editor", 30)],
    updatedMembers: [member(ownerId, "Editor", 10), member(2, "Member", 20)],
  });
  assert.deepEqual(unwrap(diffTeamMembers(previous, previous, ownerId)), {
    addedMembers: [],
    deletedMembers: [],
    updatedMembers: [],
  });
  assert.equal(diffTeamMembers(previous.slice(1), next, ownerId).ok, false);
});
