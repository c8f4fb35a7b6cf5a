/*
 * Shows the steps of making a key on a security key inside a form panel. The form state holds the
 * entity whose vault can be chosen, and the wizard gets the form and supplies both the current
 * step and the footer buttons.
 */
import { PreviewKey } from "#shared/records/preview-key.ts";
import { FormPanel, useChangeFormVault, useCommonForm, VaultFormCard } from "../../forms/index.ts";
import type { GenerationPanelProps } from "../generation/keygen-panel.tsx";
import { useFIDO2StateMachineForKeychain } from "./use-fido2-wizard.ts";
import { getWizardButtons, WizardStep } from "./wizard-steps.tsx";

/** The panel that makes a key on a security key. */
export function FidoKeygenForm({
  wizardID,
  onKeyGenerated,
  onClose,
}: GenerationPanelProps & { wizardID: string }) {
  const form = useCommonForm({
    formType: "fidoKeygen",
    entityClass: PreviewKey,
    // The form itself never counts as ready to save; the finished key leaves through the wizard's
    // onKeyGenerated.
    isValidForSaving: () => false,
  });
  const wizard = useFIDO2StateMachineForKeychain({ form, wizardID, onKeyGenerated, onCancel: onClose });
  const { onChangeVault } = useChangeFormVault();
  return (
    <FormPanel title="Generate FIDO2 Key" footer={getWizardButtons(wizard)} onClose={onClose}>
      <VaultFormCard
        entry={form.editableEntity}
        isValid
        disabled={wizard.state.matches("generateKey")}
        onChangeVault={onChangeVault}
      />
      <WizardStep wizard={wizard} />
    </FormPanel>
  );
}
