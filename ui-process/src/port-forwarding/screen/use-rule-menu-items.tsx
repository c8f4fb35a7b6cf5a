import { mdiPlayOutline, mdiStopCircleOutline } from "@mdi/js";
import { useSelector } from "react-redux";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { ruleStatus } from "#shared/state/port-forwardings.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete, canUpdate } from "#shared/vaults/permissions.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { CopyIcon, createPathIcon, type MenuItemRecord, PencilIcon, TrashIcon } from "../../kit/index.ts";
import { getEditTitle, useVaultContextMenuItems } from "../../vaults/index.ts";
import type { RuleCommands } from "./use-rule-commands.ts";

const StartIcon = createPathIcon("StartIcon", mdiPlayOutline);
const StopIcon = createPathIcon("StopIcon", mdiStopCircleOutline);

/** The entries of a menu on rules. A rule that was never saved has none. */
export function useRuleMenuItems(
  menu: { items: PortForwardingRule[]; wizardID: string } | undefined,
  commands: RuleCommands,
  { closeMenu = () => {}, isInForm = false }: { closeMenu?: () => void; isInForm?: boolean },
): MenuItemRecord[] {
  const editableVaults = useSelector(editableVaultsSelector);
  const rules = menu?.items.filter(({ local_id }) => local_id !== null) ?? [];
  const vaultItems = useVaultContextMenuItems(menu && { ...menu, items: rules }, closeMenu);
  const [first] = rules;
  const isStopped = useSelector(
    (state: UiState) => ruleStatus(state.portForwardings, first?.local_id ?? null) === "disconnected",
  );
  if (!first) return [];
  const isSingle = rules.length === 1;
  return [
    {
      name: isStopped ? "Connect" : "Disconnect",
      icon: isStopped ? <StartIcon /> : <StopIcon />,
      endAdornment: "⏎",
      visible: isSingle,
      handler: () => void commands.toggleConnect(rules),
    },
    {
      name: getEditTitle(first, editableVaults),
      icon: <PencilIcon />,
      endAdornment: "E",
      visible: isSingle && !isInForm,
      handler: () => commands.editRule(first),
    },
    ...vaultItems,
    {
      name: "Duplicate",
      icon: <CopyIcon />,
      visible: canUpdate(rules, editableVaults),
      handler: () => void commands.duplicateRules(rules),
    },
    {
      name: "Remove",
      icon: <TrashIcon style={{ color: "var(--universal-danger)" }} />,
      visible: canDelete(rules, editableVaults),
      handler: () => void commands.removeRules(rules),
    },
  ];
}
