/*
 * Shows an identity in the Keychain's side panel, where it is edited without a host or group
 * behind it. The common form supplies the entity and its saving, the shared field component draws
 * the inputs, and the list below shows which records use the identity.
 */
import { Identity } from "#shared/records/identity.ts";
import { keyFields } from "../../credentials/index.ts";
import { EntityFormPanel, useCommonForm } from "../../forms/index.ts";
import type { MenuItemRecord } from "../../kit/index.ts";
import { IdentityFormContent, useIsIdentityValid } from "./identity-form-content.tsx";
import { LinkedEntities } from "./linked-entities.tsx";

interface KeychainIdentityFormProps {
  onClose: () => unknown;
  /**
   * The second argument is true while the form has changes that are not saved yet.
   */
  menuItems: (identity: Identity, isUnsaved: boolean) => MenuItemRecord[];
}

/** Edits the identity that the screen's panel was opened on, and saves it by itself. */
export function KeychainIdentityForm({ onClose, menuItems }: KeychainIdentityFormProps) {
  const form = useCommonForm({
    formType: "identity",
    entityClass: Identity,
    isValidForSaving: useIsIdentityValid(),
  });
  const identity = form.editableEntity;
  // Attaching or removing a key submits the form straight away with autosave turned off for that
  // call. The linked records are looked up by the form's base entity and not by the edited copy.
  return (
    <EntityFormPanel
      form={form}
      title={identity.local_id === null ? "New Identity" : "Edit Identity"}
      menuItems={menuItems(identity, !form.isSaved)}
      // A key cannot serve an identity of another vault.
      onChangeVault={(vault) => form.updateForm({ ...vault, ...keyFields(null) })}
      onClose={onClose}
    >
      <IdentityFormContent form={form} onKeyChanged={() => form.handleSubmit({ useAutosave: false })} />
      <LinkedEntities identity={form.baseEntity} />
    </EntityFormPanel>
  );
}
