import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { PortForwardingRule, type PortForwardingType } from "#shared/records/port-forwarding-rule.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import { isPortForwardingWizardEnabledSelector, setPortForwardingWizardEnabled } from "#shared/state/ui.ts";
import { defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { useAutosaveEntityForm, usePageSliderFormController } from "../../forms/index.ts";
import { fieldsOfType, type RuleChanges, useSaveRule } from "../form/rule-handlers.ts";

interface Opening {
  /** Each opening gets a fresh panel. */
  key: string;
  isAddingNewRule: boolean;
  takesFocus: boolean;
}

export type PortForwardingForms = ReturnType<typeof usePortForwardingForms>;

const wizardDefaults = { pf_type: "Local Rule", label: "Local Rule", local_port: 0, remote_port: 0 } as const;

/** The wizard's rule is dropped without a question when its panel is left. */
const neverSaved = {
  hasUnsavedChanges: false,
  hasSaveFailed: false,
  isValid: true,
  saveFormInstantly: async () => {},
  markIfEmpty() {},
  resetForm() {},
};

/** The screen's panel: the rule form, the wizard, and the ways between them. */
export function usePortForwardingForms() {
  const dispatch = useDispatch();
  const isWizardEnabled = useSelector(isPortForwardingWizardEnabledSelector);
  const defaultVault = useSelector(defaultVaultToSaveSelector);
  const [entity, setEditableEntity] = useState<PortForwardingRule>();
  const [refusedStarts, setRefusedStarts] = useState(0);
  const form = useAutosaveEntityForm({
    entity,
    EntityClass: PortForwardingRule,
    getIsValidForSaving: ({ isValid }) => isValid,
    saveEntity: useSaveRule(),
    savesEdits: true,
  });
  const wizardRule = entity ?? form.editableEntity;
  const slider = usePageSliderFormController<PortForwardingRule, Opening>({
    sliderPage: "portForwarding",
    setEditableEntity(next) {
      setEditableEntity(next);
      setRefusedStarts(0);
    },
    forms: [
      { type: "portForwarding", form },
      { type: "wizard", form: { ...neverSaved, editableEntity: wizardRule } },
    ],
  });

  function open(formType: "portForwarding" | "wizard", rule: PortForwardingRule, isAddingNewRule = false) {
    const takesFocus = isAddingNewRule || !slider.isSliderOpened || slider.formType === "wizard";
    return slider.onOpenSlider({
      formType,
      entity: rule,
      options: { key: crypto.randomUUID(), isAddingNewRule, takesFocus },
      // The values go along from the form to the wizard, so nothing is discarded.
      withoutDiscardConfirmation: formType === "wizard" && rule === form.editableEntity,
    });
  }
  const newRule = (fields: RuleChanges) =>
    new PortForwardingRule({ ...applyVaultConfig(defaultVault), ...fields });
  const addRule = (type: PortForwardingType) =>
    void open("portForwarding", newRule(fieldsOfType(type)), true);
  const noteChoice = (portForwardingFormType: "Wizard" | "Form") => {
    dispatch(analytics("portForwardingFormTypeChanged", { portForwardingFormType }));
    dispatch(setPortForwardingWizardEnabled(portForwardingFormType === "Wizard"));
  };
  const isInForm = ({ local_id }: PortForwardingRule) =>
    slider.isSliderOpened &&
    slider.formType === "portForwarding" &&
    local_id === form.editableEntity.local_id;

  /** Resolves to the rule after its pending edits are stored, or to undefined if storing them fails. */
  async function saveEdits(rule: PortForwardingRule): Promise<PortForwardingRule | undefined> {
    if (!isInForm(rule)) return rule;
    if (!form.isValid || form.isSaved) return form.editableEntity;
    return form.saveFormInstantly().catch(() => undefined);
  }

  return {
    slider,
    form,
    wizardRule,
    refusedStarts,
    saveEdits,
    addRule,
    addInPreferredWay: () =>
      isWizardEnabled ? void open("wizard", newRule(wizardDefaults)) : addRule("Local Rule"),
    handleEdit: (rule: PortForwardingRule) => void (rule.local_id !== null && open("portForwarding", rule)),
    async showEmptyField(rule: PortForwardingRule): Promise<void> {
      if (isInForm(rule) || (await open("portForwarding", rule))) {
        setRefusedStarts((count) => count + 1);
      }
    },
    changeWizardRule: (changes: RuleChanges) =>
      setEditableEntity((rule) => new PortForwardingRule({ ...rule, ...changes })),
    async switchToWizard(): Promise<void> {
      // Leaving the form stores a valid rule, and the wizard must not store it a second time.
      const rule = await saveEdits(form.editableEntity);
      if (rule && (await open("wizard", rule))) noteChoice("Wizard");
    },
    skipWizard(): void {
      void open("portForwarding", wizardRule, true);
      noteChoice("Form");
    },
  };
}
