/*
 * Maps a person's role to the texts of a drop-down and passes the chosen role to the caller, which
 * holds the current value and stores the new one.
 */
import type { ReactNode } from "react";
import type { MemberRole } from "#shared/cloud/team.ts";
import { DropDown, MenuSeparator } from "../kit/index.ts";

/**
 * Not a role of the cloud but the lack of one, so whoever handles a choice must treat it apart
 * from MemberRole.
 */
export const NO_ACCESS = "no access";
export type RoleChoice = MemberRole | typeof NO_ACCESS;

/**
 * Typed as a full Record, so a role added to MemberRole does not compile until it has a label.
 */
export const roleLabels: Record<RoleChoice, string> = {
  Editor: "can edit",
  Member: "can view",
  [NO_ACCESS]: NO_ACCESS,
};

export const rolesInAnalytics: Record<RoleChoice, string> = {
  Editor: "Can edit",
  Member: "Can view",
  [NO_ACCESS]: "No access",
};

interface SelectMemberRoleProps {
  value: RoleChoice;
  disabled?: boolean;
  /**
   * Adds the third choice, which is set apart by itself; the extra element then gets no separator
   * of its own.
   */
  noAccessOptionEnabled?: boolean;
  /** Ends the menu, below a divider. */
  additionalSelectElement?(closeMenu: () => void): ReactNode;
  onChange(value: RoleChoice): void;
  /**
   * Gives the text of the closed control, which may differ from the label in the menu.
   */
  renderLabel(value: RoleChoice): string;
  mainColor?: string;
}

/** A small drop-down for a person's role in a vault. */
export function SelectMemberRole({
  value,
  disabled,
  noAccessOptionEnabled,
  additionalSelectElement,
  onChange,
  renderLabel,
  mainColor,
}: SelectMemberRoleProps) {
  const roles: RoleChoice[] = noAccessOptionEnabled ? ["Editor", "Member", NO_ACCESS] : ["Editor", "Member"];
  return (
    <DropDown
      value={value}
      text={renderLabel(value)}
      choices={roles.map((role) => ({
        value: role,
        name: roleLabels[role],
        isSetApart: role === NO_ACCESS,
      }))}
      disabled={disabled}
      color={mainColor}
      onChange={onChange}
      style={{ width: 178, minWidth: 178 }}
    >
      {(closeMenu) => (
        <>
          {additionalSelectElement && !noAccessOptionEnabled && <MenuSeparator />}
          {additionalSelectElement?.(closeMenu)}
        </>
      )}
    </DropDown>
  );
}
