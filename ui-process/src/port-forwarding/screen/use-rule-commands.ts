import { deletePortForwardingRules, duplicatePortForwardingRules } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { ruleStatus, startForwarding, stopForwarding } from "#shared/state/port-forwardings.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete } from "#shared/vaults/permissions.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWindowStore } from "../../forms/saving/use-window-store.ts";
import { canStart } from "../form/rule-handlers.ts";
import type { PortForwardingForms } from "./use-port-forwarding-forms.ts";

export type RuleCommands = ReturnType<typeof useRuleCommands>;

/** What the user can do with the rules of the screen. */
export function useRuleCommands({ saveEdits, showEmptyField, handleEdit, slider }: PortForwardingForms) {
  const { store, runner } = useWindowStore();

  const isStopped = ({ local_id }: PortForwardingRule) =>
    ruleStatus(store.getState().portForwardings, local_id) === "disconnected";

  async function toggle(listed: PortForwardingRule): Promise<void> {
    if (!isStopped(listed)) return void store.dispatch(stopForwarding(listed.local_id!));
    if (listed.local_id === null && slider.formType === "wizard") return;
    const rule = await saveEdits(listed);
    if (!rule) return;
    if (canStart(rule)) store.dispatch(startForwarding(rule.local_id!));
    else await showEmptyField(rule);
  }

  return {
    editRule: handleEdit,
    /** Starts what is stopped among the rules. Only where all are running does it stop them. */
    async toggleConnect(rules: PortForwardingRule[]): Promise<void> {
      const stopped = rules.filter(isStopped);
      for (const rule of stopped.length > 0 ? stopped : rules) await toggle(rule);
    },
    async duplicateRules(rules: PortForwardingRule[]): Promise<void> {
      for (const rule of rules) await saveEdits(rule);
      const request = dispatchRequest(runner, duplicatePortForwardingRules, rules);
      await noticingFailure(runner, "Nothing was duplicated", request);
    },
    async removeRules(chosen: PortForwardingRule[]): Promise<void> {
      const rules = chosen.filter(({ local_id }) => local_id !== null);
      if (rules.length === 0 || !canDelete(rules, editableVaultsSelector(store.getState()))) return;
      const isSingle = rules.length === 1;
      const answer = await requestConfirmDialog({
        title: isSingle ? "Remove a rule" : `Remove ${rules.length} rules`,
        text: isSingle
          ? `You are going to remove "${rules[0]!.displayLabel}". If it is running, it will be stopped.`
          : "You are going to remove the selected rules. Those that are running will be stopped.",
        confirmButtonTitle: "Remove",
        buttonColor: "destructive",
      }).catch(UserCancelDialogueError.swallow);
      if (answer instanceof UserCancelDialogueError) return;
      await noticingFailure(
        runner,
        "Nothing was removed",
        dispatchRequest(runner, deletePortForwardingRules, rules),
      );
    },
  };
}
