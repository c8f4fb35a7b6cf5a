/*
 * Holds the rules for filling in, validating and reporting a key, apart from the way it is saved.
 * `useKeyForm` combines them with a save hook for new keys, while a form with its own saving can
 * take `useKeyFormRules` directly. Both parts share the ref `source`: an import sets it, and the
 * later report reads it.
 */
import { useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import { checkPublicKeyIsCertificate } from "#native/libvellmar/key-reader.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { formTypes, type SaveFormHook, useManualSaveForm } from "../../forms/index.ts";

type KeySource = "Pasted" | "Imported";

/**
 * A key without a certificate passes, and of several only the first is checked.
 */
export const isCertificateValid = ({ certificates: [first] }: SshKey): boolean =>
  !first || checkPublicKeyIsCertificate(first.certificate);

/** What all key forms have in common, whoever saves them. */
export function useKeyFormRules() {
  const dispatch = useDispatch();
  const editableVaults = useSelector(editableVaultsSelector);
  // A ref, since the value is needed only when reporting and a change should not render the form
  // again. Once a file was imported it stays "Imported", even if the text is edited afterwards.
  const source = useRef<KeySource>("Pasted");
  return {
    prefill: (key: SshKey) => new SshKey({ ...key, label: key.label || key.type }),
    isValidForSaving: (key: SshKey) =>
      key.label !== "" &&
      key.private_key.trim() !== "" &&
      isCertificateValid(key) &&
      canUpdate(key, editableVaults),
    /** Reports a new key or certificate that has been stored. */
    reportCreated({ certificates }: SshKey): void {
      const type = certificates.length > 0 ? "SSH Certificate" : "SSH Key";
      dispatch(analytics("keychainItemCreated", { type, source: source.current }));
    },
    onImported(): void {
      source.current = "Imported";
    },
  };
}

/** A new key that is saved on request, by the given hook. */
export function useKeyForm(entity: SshKey, useSaveFormHook: SaveFormHook = useManualSaveForm) {
  const runner = useWorkflows();
  const { prefill, isValidForSaving, reportCreated, onImported } = useKeyFormRules();
  const form = useSaveFormHook<SshKey>({
    entity,
    EntityClass: SshKey,
    getIsValidForSaving: isValidForSaving,
    // Trims the key in place before `prefill` copies it, so the copy carries the trimmed texts.
    prefill(key) {
      key.trimPrivateAndPublic();
      return prefill(key);
    },
    saveEntity: (key) => formTypes.key.save!(runner, key),
    onNewEntityCreated: reportCreated,
  });
  return { form, onImported };
}
