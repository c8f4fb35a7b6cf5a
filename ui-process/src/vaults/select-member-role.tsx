import ButtonBase from "@mui/material/ButtonBase";
import type { ReactNode } from "react";
import type { MemberRole } from "#shared/cloud/team.ts";
import { CheckIcon, DownArrowIcon, defineStyles, Menu, MenuItem, MenuSeparator } from "../kit/index.ts";
import { focusRing } from "../kit/shared-rules.ts";

export const NO_ACCESS = "no access";
export type RoleChoice = MemberRole | typeof NO_ACCESS;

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
  noAccessOptionEnabled?: boolean;
  /** Ends the menu, below a divider. */
  additionalSelectElement?(closeMenu: () => void): ReactNode;
  onChange(value: RoleChoice): void;
  renderLabel(value: RoleChoice): string;
  mainColor?: string;
}

const useStyles = defineStyles()({
  value: {
    flexShrink: 0,
    gap: 6,
    padding: "4px 8px",
    borderRadius: "var(--corner-radius-medium)",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    lineHeight: "21px",
    whiteSpace: "nowrap",
    "&:hover": { background: "var(--list-hover)" },
    "&:focus-visible": focusRing,
    "& svg": { width: 10, height: 10 },
  },
  menu: { boxSizing: "border-box", width: 178, minWidth: 178 },
});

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
  const { classes } = useStyles();
  const label = renderLabel(value);
  const toggler = (
    <ButtonBase className={classes.value} style={{ color: mainColor }} aria-label={label} disabled={disabled}>
      {label}
      <DownArrowIcon />
    </ButtonBase>
  );
  if (disabled) return toggler;
  return (
    <Menu
      className={classes.menu}
      toggler={toggler}
      anchorOrigin={{ vertical: "bottom", horizontal: "center" }}
      transformOrigin={{ vertical: "top", horizontal: "right" }}
    >
      {({ closeMenu }) => {
        const option = (choice: RoleChoice) => (
          <MenuItem
            role="menuitemradio"
            aria-checked={choice === value}
            endAdornment={choice === value && <CheckIcon />}
            onClick={() => {
              closeMenu();
              onChange(choice);
            }}
          >
            {roleLabels[choice]}
          </MenuItem>
        );
        return (
          <>
            {option("Editor")}
            {option("Member")}
            {(noAccessOptionEnabled || additionalSelectElement) && <MenuSeparator />}
            {noAccessOptionEnabled && option(NO_ACCESS)}
            {additionalSelectElement?.(closeMenu)}
          </>
        );
      }}
    </Menu>
  );
}
