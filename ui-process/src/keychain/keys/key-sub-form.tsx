import { useState } from "react";
import { SshKey } from "#shared/records/ssh-key.ts";
import type { KeySubFormProps } from "../../credentials/index.ts";
import type { SaveFormHook } from "../../forms/index.ts";
import { KeyFormContent } from "./key-form-content.tsx";
import { useKeyForm } from "./key-form-rules.ts";
import { NewKeyFrame, useVaultOfNewKey } from "./new-key-frame.tsx";

interface Options {
  displayPublicKeyField?: boolean;
  displayImportSection?: boolean;
  /** By default the key is stored when "Save" is pressed. */
  useSaveFormHook?: SaveFormHook;
}

/** A small form for a new key, inside another form or a flow. */
export function KeySubForm({ onClose, onKeyCreated, useSaveFormHook, ...shown }: KeySubFormProps & Options) {
  const vault = useVaultOfNewKey();
  const [blank] = useState(() => new SshKey(vault));
  const { form, onImported } = useKeyForm(blank, useSaveFormHook);
  return (
    <NewKeyFrame vault={vault} form={form} onSaved={onKeyCreated} onClose={onClose}>
      <KeyFormContent {...shown} form={form} showKeyIcon onImported={onImported} />
    </NewKeyFrame>
  );
}
