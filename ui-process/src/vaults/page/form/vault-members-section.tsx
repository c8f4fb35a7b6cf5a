/*
 * Lists who has the vault and lets those with the right change it. Two rights work separately:
 * editMembersList brings the picker and the removal of people, updateMembersRoles brings the role
 * selects. Each change builds a new list of members and hands it to page.form.setMembers, so it
 * stays in the draft until the form is saved. Both lists use the same row, which finds the avatar
 * and the badges from the member's id.
 */
import type { ReactNode } from "react";
import { useDispatch, useSelector } from "react-redux";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { teamMembersWithoutAccessSelector, teamOwnerIdSelector, userIdSelector } from "#shared/state/user.ts";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import type { VaultMember } from "#shared/vaults/vault-record.ts";
import { CrownIcon, Divider, defineStyles, MenuItem, Typography, UserListItem } from "../../../kit/index.ts";
import {
  NO_ACCESS,
  type RoleChoice,
  roleLabels,
  rolesInAnalytics,
  SelectMemberRole,
} from "../../select-member-role.tsx";
import type { VaultsController } from "../use-vaults-list.ts";
import { vaultEvent } from "../vault-events.ts";
import { OwnerAccessBanner } from "./vault-access-banner.tsx";
import { VaultMembersPicker } from "./vault-members-picker.tsx";

/**
 * The static role's padding of 8 cancels the margin of -8 around it, so a plain label ends at the
 * card's edge like a select does. The doubled "&&" makes the remove rule more specific, so that
 * its colour wins over the menu item's own.
 */
const useStyles = defineStyles()({
  row: { minHeight: 40, padding: 0, "&:hover": { background: "none" }, "& svg": { flexShrink: 0 } },
  // Lines up the text of a role with the edge of the card, although it has room for its highlight.
  role: { display: "flex", marginLeft: -8, marginRight: -8, color: "var(--text-secondary)" },
  staticRole: { padding: "0 8px" },
  you: {
    flexShrink: 0,
    padding: "0 4px",
    borderRadius: "var(--corner-radius-small)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-secondary)",
    fontSize: 10,
    fontWeight: 700,
    lineHeight: "16px",
  },
  remove: { "&&": { color: "var(--text-error)" } },
  hint: { height: "auto", fontSize: 12, "& *": { whiteSpace: "normal" } },
  link: { color: "var(--text-accent)" },
  divider: { marginBottom: 0 },
});

/** The picker, the members with their roles, and under the team's default vault the people who wait for access. */
export function VaultMembersSection({ page, draft }: { page: VaultsController; draft: VaultWithMembers }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const ownerId = useSelector(teamOwnerIdSelector);
  const pendingMembers = useSelector(teamMembersWithoutAccessSelector);
  const { members, permissions } = draft;
  const canEditList = permissions.has("editMembersList");
  // Holds when the owner is neither the user nor among the members. With owner 5, user 7 and
  // members 7 and 9 the banner shows; once 5 joins, it goes.
  const isOwnerHidden = page.user.user_id !== ownerId && !members.some(({ user_id }) => user_id === ownerId);

  // Takes NO_ACCESS as a role like the others, but removes the member for it. Either way the
  // draft's list is left as it was and a new one is passed on.
  const setRole = (member: VaultMember, role: RoleChoice) => {
    // Members are compared as objects, not by id, so the member must come from this same draft; a
    // copy would match nobody and change nothing.
    page.form.setMembers(
      role === NO_ACCESS
        ? members.filter((each) => each !== member)
        : members.map((each) => (each === member ? { ...each, role } : each)),
    );
    const change = { vaultPermissions: rolesInAnalytics[role], teamMemberID: member.email };
    // Sent when the choice is made, removal included, whether or not the form is saved later.
    dispatch(
      vaultEvent("vaultPermissionsChanged", draft, {
        permissionPickerLocation: "Edit Vault Screen",
        ...change,
      }),
    );
  };
  // The last entry in the menu of roles. A user who may change roles but not the list sees it
  // disabled, with a link that opens a new vault, where people can be chosen freely.
  const removeAccess = (member: VaultMember) =>
    canEditList ? (
      <MenuItem className={classes.remove} onClick={() => setRole(member, NO_ACCESS)}>
        remove access
      </MenuItem>
    ) : (
      <>
        <MenuItem disabled>remove access</MenuItem>
        <MenuItem className={classes.hint} onClick={page.openNewVault}>
          <Typography component="span" variant="body2" color="secondary">
            <span className={classes.link}>Add new vault</span> to set granular permissions
          </Typography>
        </MenuItem>
      </>
    );
  // The Owner's role cannot be changed here, so that member gets no select. For the others the
  // select is locked during a save.
  const roleSelect = (member: VaultMember) =>
    member.role !== "Owner" && (
      <SelectMemberRole
        value={member.role}
        disabled={page.flow.isPending}
        renderLabel={(role) => roleLabels[role]}
        additionalSelectElement={() => removeAccess(member)}
        onChange={(role) => setRole(member, role)}
      />
    );

  return (
    <>
      {canEditList && <VaultMembersPicker page={page} draft={draft} />}
      {isOwnerHidden && <OwnerAccessBanner />}
      {members.length > 0 && (
        <ul aria-label="Members">
          {members.map((member) => (
            <VaultMemberRow
              key={member.user_id}
              member={member}
              roleSelect={permissions.has("updateMembersRoles") ? roleSelect(member) : undefined}
            />
          ))}
        </ul>
      )}
      {draft.isDefault && pendingMembers.length > 0 && (
        <>
          <Divider className={classes.divider} />
          <Typography component="h4" variant="body2" bold color="secondary">
            Pending
          </Typography>
          <ul aria-label="Pending">
            {pendingMembers.map((member) => (
              <VaultMemberRow key={member.user_id} member={member} />
            ))}
          </ul>
        </>
      )}
    </>
  );
}

interface VaultMemberRowProps {
  /**
   * Without vault_id, so that people who wait for access and belong to no vault yet fit the same
   * row.
   */
  member: Omit<VaultMember, "vault_id">;
  /** Takes the place of the role's label. */
  roleSelect?: ReactNode;
}

function VaultMemberRow({ member, roleSelect }: VaultMemberRowProps) {
  const { classes } = useStyles();
  const avatar = getAvatar(useSelector(avatarsSelector), member.user_id);
  const isUser = useSelector(userIdSelector) === member.user_id;
  // The crown follows the id of the team's owner, not the member's role in this vault.
  const isOwner = useSelector(teamOwnerIdSelector) === member.user_id;
  // The crown has no text beside it, so it is given a role and a label for screen readers.
  const badges = (
    <>
      {isUser && <span className={classes.you}>YOU</span>}
      {isOwner && <CrownIcon role="img" aria-hidden={false} aria-label="Team owner" />}
    </>
  );
  // Used when roleSelect is undefined: for pending people, and where the user may not change
  // roles.
  const label = (
    <Typography className={classes.staticRole}>
      {member.role === "Owner" ? "owner" : roleLabels[member.role]}
    </Typography>
  );
  return (
    <UserListItem
      singleLine
      iconSize="large"
      user={member}
      avatar={avatar}
      className={classes.row}
      nameTooltip={member.email}
      inlineIcons={badges}
      endAdornmentClassName={classes.role}
      endAdornment={roleSelect ?? label}
    />
  );
}
