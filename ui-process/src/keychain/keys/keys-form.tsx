/*
 * Offers the ways to make a new key over another form: pasting, importing or generating one, or
 * the wizard for a security key. Pasted and imported keys live in one `SshKey` form, which the
 * frame's "Save" button stores. Generated keys start from a separate preview that holds just a
 * label and a vault, and the generation or the wizard hands over the result itself. Every way ends
 * in `onKeyChanged` with the key.
 */
import { useState } from "react";
import { validatePrivateKeyFormat } from "#native/libvellmar/key-reader.ts";
import type { Init } from "#shared/records/base-entity.ts";
import { PreviewKey } from "#shared/records/preview-key.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import type { KeysFormProps } from "../../credentials/index.ts";
import { type EntityForm, useLocalEntityForm } from "../../forms/index.ts";
import { ButtonRowSelector, useUuid } from "../../kit/index.ts";
import { useFIDO2StateMachineForKeychain } from "../fido/use-fido2-wizard.ts";
import { getWizardButtons, WizardStep } from "../fido/wizard-steps.tsx";
import { GenerateButton, KeygenForm } from "../generation/keygen-form.tsx";
import { useKeyGeneration } from "../generation/use-key-generation.ts";
import { KeyFormContent } from "./key-form-content.tsx";
import { useKeyForm } from "./key-form-rules.ts";
import { NewKeyFrame, useVaultOfNewKey } from "./new-key-frame.tsx";

const tabs = ["Paste", "Import", "Generate"];

/** The New Key screen, which slides over an identity or the credentials of a host and hands it the stored key. */
export function KeysForm({ keysOpen, ...props }: KeysFormProps) {
  // Rendering nothing unmounts the screen, so each opening starts again from the label and vault
  // of that moment.
  if (!keysOpen) return null;
  return props.keyType === "fido" ? <NewSecurityKey {...props} /> : <NewKeyTabs {...props} />;
}

function NewKeyTabs({
  keyType,
  label: text,
  clearsOnTabSwitch,
  onKeyChanged,
  onClose,
}: Omit<KeysFormProps, "keysOpen">) {
  const vault = useVaultOfNewKey();
  const [tab, setTab] = useState("Paste");
  // The text typed in the form underneath may be a whole private key or just a name. Text that
  // reads as a private key goes into that field, while something like "work laptop" becomes the
  // label. It is read once, so later changes of the text do not overwrite the form.
  const [start] = useState(
    () =>
      new SshKey({ ...vault, ...(validatePrivateKeyFormat(text) ? { private_key: text } : { label: text }) }),
  );
  const { form, onImported } = useKeyForm(start);
  // Takes the label from `start` rather than `text`, so that a pasted private key does not end up
  // as the name of a generated one.
  const preview = usePreviewKey({ ...vault, label: start.label });
  const generation = useKeyGeneration(preview, onKeyChanged);
  const isGenerate = tab === "Generate";

  const switchTab = (next: string) => {
    // A running generation keeps its tab, as its button and progress would otherwise leave the
    // screen.
    if (next === tab || generation.isGenerating) return;
    if (clearsOnTabSwitch) {
      // The label comes from the form of the tab being left and goes into both forms, while
      // everything else is blanked. With "work" and a pasted key on the first tab, moving to
      // "Generate" keeps "work" and drops the key. Without `clearsOnTabSwitch`, each form keeps
      // its own values and the label does not carry over.
      const { label } = (isGenerate ? preview : form).editableEntity;
      void form.updateForm(new SshKey({ ...vault, label }));
      void preview.updateForm({ label });
    }
    setTab(next);
  };

  // On the "Generate" tab the frame gets no form and so has no "Save" button; the footer's button
  // takes over. The `key` on the fields mounts them afresh when moving between "Paste" and
  // "Import", while the form's content is held here and survives.
  return (
    <NewKeyFrame
      vault={vault}
      form={isGenerate ? undefined : form}
      tabs={<ButtonRowSelector items={tabs} selectedItem={tab} onClick={switchTab} />}
      footer={isGenerate && <GenerateButton generation={generation} />}
      onSaved={onKeyChanged}
      onClose={onClose}
    >
      {isGenerate ? (
        <KeygenForm generation={generation} />
      ) : (
        <KeyFormContent
          key={tab}
          form={form}
          showKeyIcon
          isCertificateVisible={keyType === "certificate"}
          isOnlyImport={tab === "Import"}
          displayImportSection={tab === "Import"}
          displayPublicKeyField={false}
          onImported={onImported}
        />
      )}
    </NewKeyFrame>
  );
}

/**
 * The frame gets neither a form nor `onSaved`: the wizard brings its own buttons and passes the
 * finished key straight to `onKeyChanged`.
 */
function NewSecurityKey({ label, onKeyChanged, onClose }: Omit<KeysFormProps, "keysOpen">) {
  const vault = useVaultOfNewKey();
  const form = usePreviewKey({ ...vault, label });
  const wizard = useFIDO2StateMachineForKeychain({
    form,
    wizardID: useUuid(),
    onKeyGenerated: onKeyChanged,
    onCancel: onClose,
  });
  return (
    <NewKeyFrame vault={vault} footer={getWizardButtons(wizard)} onClose={onClose}>
      <WizardStep wizard={wizard} />
    </NewKeyFrame>
  );
}

/** The label and the vault of a key that is still to be generated, kept in memory. */
function usePreviewKey(fields: Init<SshKeyFields>): EntityForm<PreviewKey> {
  // Callers build a new `fields` object on each render; the state keeps the entity made from the
  // first one, so the form is not handed a different entity every time.
  const [entity] = useState(() => new PreviewKey(fields));
  return useLocalEntityForm({ entity, EntityClass: PreviewKey, getIsValidForSaving: () => true });
}
