import ButtonBase from "@mui/material/ButtonBase";
import { useRef } from "react";
import type { MemberRole } from "#shared/cloud/team.ts";
import type { VaultMember } from "#shared/vaults/vault-record.ts";
import { defineStyles, MenuItem, PlusIcon, Typography, WarningCircleIcon } from "../../kit/index.ts";
import { bareInput, ellipsis, innerFocusRing, scrollingArea } from "../../kit/shared-rules.ts";
import { useReport } from "../../sign-in/use-report.ts";
import {
  EveryoneIcon,
  NO_ACCESS,
  PeopleIcon,
  roleLabels,
  rolesInAnalytics,
  SelectMemberRole,
  VaultIcon,
} from "../../vaults/index.ts";
import { Placeholder } from "../parts/placeholder.tsx";
import type { GrantAccessProps } from "./grant-access-flow.ts";
import {
  defaultRoleOf,
  type GrantAccessVault,
  isNameTaken,
  type NewVaultRequest,
  newVaultRequest,
  withVaultRole,
} from "./vault-choices.ts";

const useStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 8, paddingBottom: 20, ...scrollingArea },
  card: {
    flexShrink: 0,
    borderRadius: "var(--corner-radius-medium)",
    boxShadow: "inset 0 0 0 1px var(--border-basic)",
    color: "var(--text-primary)",
    fontSize: 14,
  },
  row: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    height: 46,
    padding: "0 10px 0 15px",
    "& > svg": { flexShrink: 0 },
  },
  name: { fontWeight: 500, ...ellipsis },
  people: { display: "flex", flexShrink: 0, alignItems: "center", gap: 4, color: "var(--text-secondary)" },
  end: { display: "flex", flexShrink: 0, alignItems: "center", gap: 6, marginLeft: "auto" },
  everyone: { margin: "0 15px", padding: "8px 0", borderTop: "1px solid var(--border-light)" },
  hint: { height: "auto", paddingBlock: 6, "& *": { whiteSpace: "normal" } },
  link: { color: "var(--text-accent)" },
  field: {
    ...bareInput,
    font: "inherit",
    fontWeight: 500,
    fieldSizing: "content",
    "&:focus": { flex: 1 },
    "&:focus + [data-people]": { display: "none" },
    "&::placeholder": { color: "var(--text-secondary)" },
  },
  editable: { "&:has(input:focus)": { boxShadow: "inset 0 0 0 1px var(--border-accent)" } },
  taken: { "&&&": { boxShadow: "inset 0 0 0 1px var(--text-error)" } },
  error: { paddingRight: 5, color: "var(--text-error)" },
  add: {
    flexShrink: 0,
    justifyContent: "flex-start",
    borderRadius: "var(--corner-radius-medium)",
    color: "var(--text-accent)",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    "&:hover": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": innerFocusRing,
  },
});

interface VaultRowsProps extends GrantAccessProps {
  vaults: readonly GrantAccessVault[];
  rows: readonly VaultMember[];
}

/** The team's vaults, those that the grant will make, and the way to add one more. */
export function VaultRows({ vaults, rows, ...flow }: VaultRowsProps) {
  const { classes, cx } = useStyles();
  const report = useReport();
  const { state, send } = flow;
  const { currentMember, updateVaultRequests, newVaultRequests } = state.context;

  const setNewVaults = (data: NewVaultRequest[]) => send({ type: "UPDATE_NEW_VAULT_REQUESTS", data });
  const addVault = () => setNewVaults([...newVaultRequests, newVaultRequest()]);

  const defaultVaultRow = ({ id, name }: GrantAccessVault) => (
    <li key={id} aria-label={name} className={classes.card}>
      <div className={classes.row}>
        <VaultName name={name} />
        <span className={classes.people}>
          <EveryoneIcon />
        </span>
        <RoleControl
          state={state}
          vaultID={id}
          value={defaultRoleOf(currentMember)}
          onAddVault={addVault}
          onChange={(role) => role && send({ type: "UPDATE_DEFAULT_VAULT_ROLE", data: role })}
        />
      </div>
      <Typography variant="body2" color="secondary" className={classes.everyone}>
        <b>Everyone</b> in the team can access this vault
      </Typography>
    </li>
  );

  const sharedVaultRow = ({ id, name }: GrantAccessVault) => {
    const role = updateVaultRequests.find((request) => request.id === id)?.role;
    // An owner who only manages the vault does not see its records.
    const readers = rows.filter((row) => row.vault_id === id && row.role !== "Owner");
    return (
      <li key={id} aria-label={name} className={cx(classes.card, classes.row)}>
        <VaultName name={name} />
        <PeopleCount count={readers.length + (role ? 1 : 0)} />
        <RoleControl
          state={state}
          vaultID={id}
          value={role}
          onChange={(chosen) =>
            send({
              type: "UPDATE_CUSTOM_VAULT_MEMBERS_REQUESTS",
              data: withVaultRole(updateVaultRequests, id, chosen),
            })
          }
        />
      </li>
    );
  };

  return (
    <ul aria-label="Vault permissions" className={classes.list}>
      {vaults.map((vault) => (vault.isDefault ? defaultVaultRow(vault) : sharedVaultRow(vault)))}
      {newVaultRequests.map((vault, position) => (
        <NewVaultRow
          key={vault.key}
          state={state}
          vault={vault}
          isTaken={isNameTaken(position, newVaultRequests, vaults)}
          onChange={(changed) => setNewVaults(newVaultRequests.with(position, changed))}
          onRemove={() => setNewVaults(newVaultRequests.toSpliced(position, 1))}
        />
      ))}
      <li style={{ display: "contents" }}>
        <ButtonBase
          disabled={!state.matches("mainFlow")}
          className={cx(classes.row, classes.add)}
          onClick={() => {
            report("newVaultButtonPressed", {
              newVaultSource: "Grant Permissions Screen",
              eventTeamRole: "Owner",
            });
            addVault();
          }}
        >
          <PlusIcon />
          {newVaultRequests.length > 0 || vaults.length > 1
            ? "Add vaults"
            : "Add shared vaults to give different members access to different data"}
        </ButtonBase>
      </li>
    </ul>
  );
}

function VaultName({ name }: { name: string }) {
  return (
    <>
      <VaultIcon />
      <span title={name} className={useStyles().classes.name}>
        {name}
      </span>
    </>
  );
}

function PeopleCount({ count }: { count: number }) {
  return (
    <span data-people className={useStyles().classes.people}>
      <PeopleIcon />
      {count}
    </span>
  );
}

interface NewVaultRowProps extends Pick<GrantAccessProps, "state"> {
  vault: NewVaultRequest;
  isTaken: boolean;
  onChange(vault: NewVaultRequest): void;
  onRemove(): void;
}

function NewVaultRow({ state, vault, isTaken, onChange, onRemove }: NewVaultRowProps) {
  const { classes, cx } = useStyles();
  // A held key repeats: the press that began in a filled field only empties it.
  const wasEmptyBeforeKey = useRef(false);
  return (
    <li
      aria-label="New vault"
      className={cx(classes.card, classes.row, classes.editable, isTaken && classes.taken)}
    >
      <VaultIcon />
      <input
        // biome-ignore lint/a11y/noAutofocus: the user has just asked for this row
        autoFocus={vault.name === ""}
        aria-label="Vault name"
        aria-invalid={isTaken}
        placeholder="Enter vault name, e.g. Production..."
        maxLength={100}
        readOnly={!state.matches("mainFlow")}
        value={vault.name}
        className={classes.field}
        onChange={({ target }) => onChange({ ...vault, name: target.value })}
        onKeyDown={(event) => {
          if (!event.repeat) wasEmptyBeforeKey.current = vault.name === "";
          if (event.key !== "Enter") return;
          event.preventDefault();
          event.currentTarget.blur();
        }}
        onKeyUp={({ key }) => key === "Backspace" && wasEmptyBeforeKey.current && onRemove()}
      />
      {vault.name && <PeopleCount count={vault.role ? 2 : 1} />}
      {isTaken ? (
        <span role="alert" className={cx(classes.end, classes.error)}>
          <WarningCircleIcon width={16} height={16} />
          This name is already in use
        </span>
      ) : (
        <RoleControl state={state} value={vault.role} onChange={(role) => onChange({ ...vault, role })} />
      )}
    </li>
  );
}

interface RoleControlProps extends Pick<GrantAccessProps, "state"> {
  /** A new vault has none. */
  vaultID?: number;
  value: MemberRole | undefined;
  /** Given for the default vault, which nobody can be kept out of: its menu suggests a further vault instead. */
  onAddVault?(): void;
  onChange(role: MemberRole | undefined): void;
}

function RoleControl({ state, vaultID, value, onAddVault, onChange }: RoleControlProps) {
  const { classes } = useStyles();
  const report = useReport();
  if (vaultID && state.matches("copyingPermissionsFromOtherMember")) {
    return <Placeholder width={80} height={18} className={classes.end} />;
  }
  const suggestion = (closeMenu: () => void) => (
    <>
      <MenuItem disabled>{NO_ACCESS}</MenuItem>
      <MenuItem
        className={classes.hint}
        onClick={() => {
          closeMenu();
          onAddVault?.();
        }}
      >
        <Typography component="span" variant="body2" color="secondary">
          <span className={classes.link}>Add new vault</span> to set granular permissions
        </Typography>
      </MenuItem>
    </>
  );
  return (
    <span className={classes.end}>
      <SelectMemberRole
        value={value ?? NO_ACCESS}
        disabled={!state.matches("mainFlow")}
        noAccessOptionEnabled={!onAddVault}
        additionalSelectElement={onAddVault && suggestion}
        renderLabel={(choice) => roleLabels[choice]}
        onChange={(choice) => {
          report("vaultPermissionsChanged", {
            permissionPickerLocation: "Grant Permissions Screen",
            vaultPermissions: rolesInAnalytics[choice],
            teamMemberID: state.context.currentMember.email,
            vaultID,
            hasVaultDataAccess: "yes",
          });
          onChange(choice === NO_ACCESS ? undefined : choice);
        }}
      />
    </span>
  );
}
