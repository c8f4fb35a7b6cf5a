/*
 * Builds the entries of the menus that list vaults, as plain records for the menu components.
 * There are two ways in: one for moving or copying selected entities, the other for choosing the
 * vault of the entity in a form. Both describe a vault alike, send a usage event before they call
 * the caller's handler, and end with "Add vault" where that is allowed. Nothing is stored here:
 * data, `dispatch` and `closeMenu` come with the inputs.
 */
import type { Dispatch } from "@reduxjs/toolkit";
import { analytics } from "#shared/actions/analytics.ts";
import type { VaultOperation } from "#shared/actions/vaults.ts";
import { getChangeToVaultValueType } from "#shared/analytics/names.ts";
import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import {
  getTeamVault,
  getVaultMembersNumber,
  inVault,
  isPersonalVault,
  isTeamVaultWithoutAccess,
  type Placed,
  type VaultMember,
  type VaultRecord,
} from "#shared/vaults/vault-record.ts";
import { CheckIcon } from "../../kit/icons/interface-icons.tsx";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { AddVaultIcon, CopyToIcon, MoveToIcon, VaultIcon } from "../vault-icons.tsx";
import { PendingTeamVaultEndAdornment, VaultMembersData } from "../vault-members-data.tsx";

export type MenuEntity = Placed & { entityName?: string; nameInAnalytic?: string };

/** What every menu of vaults is built from; `useVaultMenuContext` reads it from the state. */
export interface VaultMenuContext {
  vaults: readonly VaultRecord[];
  vaultsMembers: readonly VaultMember[];
  teamRole?: string;
  isAuthorized: boolean;
  newVaultButtonType?: "newVault";
  dispatch: Dispatch;
  onNewVault(source: string, teamRole: string | undefined): void;
  closeMenu(): void;
}

/**
 * Receives only the entities that lie outside the target vault; its result is ignored.
 */
type TransferHandler<Entity> = (entities: Entity[], targetState: VaultConfig, wizardID: string) => unknown;

interface VaultContextMenuInputs<Entity> extends VaultMenuContext {
  entities: readonly Entity[];
  onMove?: TransferHandler<Entity>;
  onCopy?: TransferHandler<Entity>;
  source?: string;
  wizardID: string;
}

const SUB_MENU_HEIGHT = 320;

export const isPendingAccessToTeam = isTeamVaultWithoutAccess;

function hasVaultOptions(given: { entities: readonly Placed[]; vaults: readonly VaultRecord[] }): boolean {
  const { entities, vaults } = given;
  if (entities.length === 0) return false;
  // A single vault is worth a menu only if some entity lies outside it. With two or more vaults
  // there is a menu even when all the entities share one, since another vault remains as a target.
  return vaults.length > 1 || vaults.some((vault) => entities.some((entity) => !inVault(entity, vault)));
}

function createNewVaultMenuItem(handler: () => void): MenuItemRecord {
  return { type: "footer", name: "Add vault", icon: <AddVaultIcon />, handler };
}

/** A sub-menu with a single entry becomes that entry: "Move to Personal". */
function tryFlattenMenu(item: MenuItemRecord): MenuItemRecord {
  // "Move to" with the single entry "Personal" becomes "Move to Personal", with the handler and
  // members of the entry but the key, icon and visibility of the sub-menu. "Add vault" counts as
  // an entry too, so Personal together with it stays a sub-menu. An empty list or a missing name
  // leaves the item as it is.
  const only = item.items?.length === 1 ? item.items[0] : undefined;
  if (!item.name || !only?.name) return item;
  return {
    ...only,
    key: item.key,
    visible: item.visible,
    icon: item.icon,
    name: `${item.name} ${only.name}`,
  };
}

/**
 * The pending mark takes precedence over the check for the current vault.
 */
function EntityFormEndAdornment(props: { entity: Placed; vault: VaultRecord; isPendingTeamVault: boolean }) {
  if (props.isPendingTeamVault) return <PendingTeamVaultEndAdornment />;
  return inVault(props.entity, props.vault) && <CheckIcon aria-label="Current vault" />;
}

/** Name, icon and members of a vault, as every menu shows them. */
export function describeVault(vault: VaultRecord, members: readonly VaultMember[], isPending = false) {
  // `isPending` only leaves out the members; whether the entry is disabled is judged by the vault
  // itself.
  return {
    key: String(vault.id),
    name: vault.name || "Unnamed",
    icon: <VaultIcon />,
    disabled: isPendingAccessToTeam(vault),
    additionalSection: !isPending && (
      <VaultMembersData vault={vault} membersCount={getVaultMembersNumber(vault, members)} />
    ),
  } satisfies MenuItemRecord;
}

/**
 * Looks at the team's vault in the list, so the answer holds for the whole menu and not for a
 * single entry.
 */
const isWaitingForAccess = ({ vaults }: VaultMenuContext) => isPendingAccessToTeam(getTeamVault(vaults));

function newVaultItems(context: VaultMenuContext, source: string): MenuItemRecord[] {
  // Returns a list of one or none, so callers can spread it. While the user waits for access, the
  // entry is left out even if the button type would allow it.
  if (context.newVaultButtonType !== "newVault" || isWaitingForAccess(context)) return [];
  const handler = () => {
    context.closeMenu();
    context.onNewVault(source, context.teamRole);
  };
  return [createNewVaultMenuItem(handler)];
}

/**
 * The entity is named only when there is exactly one, and the current vault is told by the first.
 * Three records whose first one is shared give no entity name and "Not-personal". The details are
 * spread first, so they cannot replace these fields.
 */
function changingVaultEvent(entities: readonly MenuEntity[], vault: VaultRecord, details: object) {
  return analytics("changingVaultButtonPressed", {
    ...details,
    entity: entities.length === 1 ? entities[0]?.nameInAnalytic : undefined,
    currentVault: entities[0]?.is_shared ? "Not-personal" : "Personal",
    changeToVault: getChangeToVaultValueType(vault),
  });
}

/**
 * An entry ends up in one of three forms: disabled and marked while its vault is pending, checked
 * and without a handler when all the entities are already in it, or active for those that are not.
 * Of four entities with two in the vault, the handler gets the other two.
 */
function createVaultMenuItem<Entity extends MenuEntity>(
  vault: VaultRecord,
  { operation, handler }: { operation: VaultOperation; handler: TransferHandler<Entity> },
  inputs: VaultContextMenuInputs<Entity>,
): MenuItemRecord {
  const { source = "ContextMenu", wizardID } = inputs;
  const item = describeVault(vault, inputs.vaultsMembers, isPendingAccessToTeam(vault));
  if (item.disabled) return { ...item, endAdornment: <PendingTeamVaultEndAdornment /> };
  // Worked out when the entry is built and not when it is clicked, so the event and the transfer
  // speak of the same entities.
  const outside = inputs.entities.filter((entity) => !inVault(entity, vault));
  if (outside.length === 0) return { ...item, endAdornment: <CheckIcon aria-label="Current vault" /> };
  return {
    ...item,
    // The event goes out and the menu closes before the transfer begins, so both happen even if
    // the handler fails.
    handler() {
      const details = { changeVaultAction: operation, changeVaultSource: source, wizardID };
      inputs.dispatch(changingVaultEvent(outside, vault, details));
      inputs.closeMenu();
      handler(outside, applyVaultConfig(vault), wizardID);
    },
  };
}

/** "Move to" and "Copy to", each where its handler is given. */
export function getVaultContextMenuItems<Entity extends MenuEntity>(
  inputs: VaultContextMenuInputs<Entity>,
): MenuItemRecord[] {
  if (!hasVaultOptions(inputs)) return [];
  const subMenus = [
    { operation: "Move", handler: inputs.onMove, icon: <MoveToIcon /> },
    { operation: "Copy", handler: inputs.onCopy, icon: <CopyToIcon /> },
  ] as const;
  // An operation without a handler adds nothing to the result. Flattening comes last, because only
  // then is it known whether "Add vault" has joined the vaults.
  return subMenus.flatMap(({ operation, handler, icon }) => {
    if (!handler) return [];
    return tryFlattenMenu({
      key: operation,
      name: `${operation} to`,
      icon,
      maxHeight: SUB_MENU_HEIGHT,
      visible: inputs.isAuthorized,
      items: [
        ...inputs.vaults.map((vault) => createVaultMenuItem(vault, { operation, handler }, inputs)),
        ...newVaultItems(inputs, `${operation} in Context Menu`),
      ],
    });
  });
}

interface FormMenuInputs extends VaultMenuContext {
  entity: MenuEntity | undefined;
  /** What the choice is called in usage events. */
  action: string;
  onChange(vault: VaultRecord, wizardID: string): unknown;
}

/**
 * Without an entity there are no entries. Unlike the move and copy menus, this one also appears
 * when the only vault is the entity's own.
 */
export function getEntityFormContextMenuItems(inputs: FormMenuInputs): MenuItemRecord[] {
  const { entity } = inputs;
  if (!entity) return [];
  // One id serves all the entries of this build, so the event and `onChange` get the same one;
  // building the menu again makes a new id.
  const wizardID = crypto.randomUUID();
  const items = inputs.vaults.map((vault): MenuItemRecord => {
    // While the user waits for the team, each vault but the personal one is marked as pending.
    const isPending = isWaitingForAccess(inputs) && !isPersonalVault(vault);
    return {
      ...describeVault(vault, inputs.vaultsMembers, isPending),
      endAdornment: <EntityFormEndAdornment entity={entity} vault={vault} isPendingTeamVault={isPending} />,
      // Reports the single entity and then hands over the vault record itself, not a configuration
      // made from it. The handler does not close the menu.
      handler() {
        const details = { changeVaultAction: inputs.action, changeVaultSource: "EditForm", wizardID };
        inputs.dispatch(changingVaultEvent([entity], vault, details));
        inputs.onChange(vault, wizardID);
      },
    };
  });
  return [...items, ...newVaultItems(inputs, "Edit Form")];
}
