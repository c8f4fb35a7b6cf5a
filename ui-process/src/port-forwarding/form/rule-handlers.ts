import { useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { FormEdit } from "#shared/actions/form-edit.ts";
import { preparePFRuleType } from "#shared/analytics/names.ts";
import type { Init } from "#shared/records/base-entity.ts";
import { Host } from "#shared/records/host.ts";
import type { PortForwardingRule, PortForwardingType } from "#shared/records/port-forwarding-rule.ts";
import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { formTypes, isValidPort } from "../../forms/index.ts";
import { useWindowStore } from "../../forms/saving/use-window-store.ts";
import { showVaultOf } from "../../vaults/index.ts";

export type RuleChanges = Init<PortForwardingRule>;
export type RuleHandlers = ReturnType<typeof usePortForwardingRuleHandlers>;

/** A Dynamic rule has no destination of its own: each client names one. */
export const fieldsOfType = (pf_type: PortForwardingType): RuleChanges =>
  pf_type === "Dynamic Rule" ? { hostname: "127.0.0.1", remote_port: 0, pf_type } : { pf_type };

/** A port of 0 counts as valid, but the form shows it as empty, and its tunnel would be of no use. */
export const canStart = ({ isValid, local_port, remote_port, pfRuleType }: PortForwardingRule): boolean =>
  isValid && local_port !== 0 && (pfRuleType === "dynamic" || remote_port !== 0);

/** Returns a function that stores a rule and resolves to the stored copy. */
export function useSaveRule() {
  const { store, runner } = useWindowStore();
  return async (rule: PortForwardingRule, edit?: FormEdit): Promise<object> => {
    const saved = await formTypes.portForwarding.save!(runner, rule, edit);
    if (rule.local_id === null) {
      const portForwardingType = preparePFRuleType(rule.pfRuleType);
      store.dispatch(analytics("newPortForwardingRuleCreated", { portForwardingType }));
      showVaultOf(store, rule);
    }
    return saved;
  };
}

/** How the fields of the form and of the wizard change a rule. */
export function usePortForwardingRuleHandlers(
  rule: PortForwardingRule,
  updateForm: (changes: RuleChanges) => unknown,
) {
  const changePort = (name: "local_port" | "remote_port") => (text: string) => {
    if (text.trim() === "") updateForm({ [name]: null });
    else if (isValidPort(text)) updateForm({ [name]: Number(text) });
  };
  return {
    rule,
    updateForm,
    shouldDisableFormFields: useSelector((state: RootState) => !canEditVaultDataSelector(state, rule)),
    onLabelChange: (label: string) => updateForm({ label }),
    onChangeLocalPort: changePort("local_port"),
    onChangeRemotePort: changePort("remote_port"),
    onChangeRemoteAddress: (hostname: string) => updateForm({ hostname }),
    onChangeBoundAddress: (bound_address: string) => updateForm({ bound_address }),
    onChangeHostFrom: (host: Host) => updateForm({ host }),
    onRemoveHostFrom: () => updateForm({ host: new Host() }),
    onChangeRuleType: (type: PortForwardingType) => updateForm(fieldsOfType(type)),
    onChangeVault: (target: VaultConfig) => updateForm({ ...applyVaultConfig(target), host: new Host() }),
  };
}
