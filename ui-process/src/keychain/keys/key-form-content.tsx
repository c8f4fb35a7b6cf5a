/*
 * Draws the fields of a key and decides which of them show, from the key's present content and the
 * caller's options. It keeps no copy of the key: edits and imported files go through
 * `form.updateForm`, and the next render derives visibility and error marks from
 * `form.editableEntity`. Saving is left to the owner of the form, which learns through
 * `onImported` that a file has filled it.
 */
import { checkPrivateKeyEncrypted } from "#native/libvellmar/key-reader.ts";
import { isSKKey } from "#shared/records/key-types.ts";
import { sshKeyPresenter } from "#shared/records/presenters.ts";
import { SshCertificate } from "#shared/records/ssh-certificate.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { KeyDrop } from "../../credentials/key-import/key-drop.tsx";
import { useKeyFileImport } from "../../credentials/key-import/use-key-file-import.ts";
import type { EntityForm } from "../../forms/index.ts";
import { ErrorMessage, FormCard, FormInputField, FormWarning } from "../../kit/index.ts";
import { FieldsCard } from "../parts/fields-card.tsx";
import { KeyTextField } from "../parts/key-text-field.tsx";
import { LabelField } from "../parts/label-field.tsx";
import { useKeyValidation, useSKKeyWarning } from "./use-key-validation.ts";

interface KeyFormContentProps {
  form: EntityForm<SshKey>;
  /** Without it, the field shows for a new key and for one that has a private key. */
  isCertificateVisible?: boolean;
  /** Shows the drop area instead of the private key, until there is one. */
  isOnlyImport?: boolean;
  displayPublicKeyField?: boolean;
  displayImportSection?: boolean;
  showKeyIcon?: boolean;
  /** Called after a file has filled the fields. */
  onImported: () => void;
}

/** The fields of a key, for every form that edits one. */
export function KeyFormContent(props: KeyFormContentProps) {
  const { form, isOnlyImport = false, displayPublicKeyField = true, displayImportSection = true } = props;
  const key = form.editableEntity;
  const isNew = key.local_id === null;
  const hasPrivateKey = key.private_key !== "";
  const { isKeyInvalid, isCertificateInvalid, checkKey } = useKeyValidation(key);
  const isForeignSecurityKey = useSKKeyWarning(key.private_key);
  const { importKey, dropKey } = useKeyFileImport({
    label: key.label,
    importOrigin: "Import Key Button",
    screen: "Add Key",
    // The update is awaited first because `onImported` may submit the form at once, as the key
    // panel does, and must then find the imported fields in it.
    async onKey(imported) {
      await form.updateForm(imported);
      props.onImported();
    },
  });

  // A security key shows no certificate field, whatever the caller asks for. For other keys an
  // explicit `false` hides the field even on a new key, since `??` falls back only when the option
  // is left out.
  const showsCertificate =
    !isSKKey(key.private_key) && (props.isCertificateVisible ?? (hasPrivateKey || isNew));
  // The second test is what brings up the field for an encrypted key that has no passphrase yet;
  // the first keeps it for one that is already filled in.
  const showsPassphrase = key.passphrase !== "" || checkPrivateKeyEncrypted(key.private_key);
  // With `isOnlyImport`, the arrival of a private key hides the drop area, and the same condition
  // below brings in the private key field in its place.
  const showsImport = isNew && displayImportSection && !(isOnlyImport && hasPrivateKey);
  const minRows = showsCertificate ? 4 : 6;
  // Only the first certificate can be edited; the others are carried along unchanged. Clearing the
  // text drops the first, so with two stored certificates the second one moves up and appears in
  // the field.
  const [certificate, ...otherCertificates] = key.certificates;
  const changeCertificate = (text: string) =>
    form.updateForm({
      certificates: text
        ? [new SshCertificate({ ...certificate, certificate: text }), ...otherCertificates]
        : otherCertificates,
    });
  // Errors are marked only once the form has changes, so opening a stored key does not greet the
  // user with one.
  const marksKey = isKeyInvalid && form.isDirty;
  const marksCertificate = isCertificateInvalid && form.isDirty;

  return (
    <>
      <FieldsCard>
        <LabelField
          {...form.field("label", { required: !isNew })}
          icon={props.showKeyIcon && sshKeyPresenter.icon(key)}
        />
        {showsPassphrase && (
          <FormInputField {...form.field("passphrase")} label="Passphrase" type="password" />
        )}
        {(hasPrivateKey || !isOnlyImport) && (
          <KeyTextField
            {...form.field("private_key", { required: true })}
            error={marksKey || (!isNew && !hasPrivateKey)}
            label="Private key"
            minRows={minRows}
            autoFocus={isNew}
            showCopyButton={!isNew}
            onBlur={checkKey}
          />
        )}
        {isForeignSecurityKey && (
          <FormWarning disableMargin>
            FIDO2 keys generated outside Vellmar won't work on mobile. Click FIDO2 to create a new key
            compatible with all devices.
          </FormWarning>
        )}
        {marksKey && <FieldError>Incorrect format</FieldError>}
        {displayPublicKeyField && (
          <KeyTextField
            {...form.field("public_key")}
            label="Public key"
            minRows={minRows}
            showCopyButton={!isNew && key.public_key !== ""}
          />
        )}
        {showsCertificate && (
          <KeyTextField
            name="certificate"
            label="Certificate"
            value={certificate?.certificate ?? ""}
            minRows={minRows}
            disabled={form.isDisabled}
            error={marksCertificate}
            showCopyButton={!isNew && certificate !== undefined}
            onChange={({ target }) => changeCertificate(target.value)}
          />
        )}
        {showsCertificate && marksCertificate && <FieldError>Unknown certificate format</FieldError>}
      </FieldsCard>
      {showsImport && (
        <FormCard>
          <KeyDrop onClick={importKey} onDropFile={dropKey} />
        </FormCard>
      )}
    </>
  );
}

/**
 * The alert role makes screen readers announce the message when it appears, without moving the
 * focus away from the field.
 */
function FieldError({ children }: { children: string }) {
  return (
    <div role="alert">
      <ErrorMessage disableMargin>{children}</ErrorMessage>
    </div>
  );
}
