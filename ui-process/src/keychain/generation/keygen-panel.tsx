/*
 * Puts the vault choice, the key form and the footer button into one panel, all working on a
 * single form and a single `generation`.
 */
import { PreviewKey } from "#shared/records/preview-key.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { FormPanel, useChangeFormVault, useCommonForm, VaultFormCard } from "../../forms/index.ts";
import { GenerateButton, KeygenForm } from "./keygen-form.tsx";
import { useKeyGeneration } from "./use-key-generation.ts";

export interface GenerationPanelProps<Key = SshKey> {
  onKeyGenerated: (key: Key) => void;
  onClose: () => unknown;
}

export function KeygenPanel({ onKeyGenerated, onClose }: GenerationPanelProps) {
  // The form itself raises no objection to saving; what enables the footer button is
  // `generation.isValid`.
  const form = useCommonForm({ formType: "keygen", entityClass: PreviewKey, isValidForSaving: () => true });
  // Takes the form as well, so the label typed there and the generation stay together.
  const generation = useKeyGeneration(form, onKeyGenerated);
  const { onChangeVault } = useChangeFormVault();
  return (
    <FormPanel title="Generate Key" footer={<GenerateButton generation={generation} />} onClose={onClose}>
      <VaultFormCard
        entry={form.editableEntity}
        isValid
        disabled={generation.isGenerating}
        onChangeVault={onChangeVault}
      />
      <KeygenForm generation={generation} />
    </FormPanel>
  );
}
