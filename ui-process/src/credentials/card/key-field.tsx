/*
 * Lets the user pick a key of one kind from a list, or create one in a form that slides in. Both
 * ways end in onChange, and the parent stores the key. The input's ref belongs to the parent,
 * which can focus a field it has just added; here it serves to return to the list after the form
 * closes.
 */
import { createElement, type RefObject, useState } from "react";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import { EntityAutocomplete, FormSlider } from "../../forms/index.ts";
import { mapCredentialOptionIcon } from "../credential-icons.ts";
import { type AnyKey, type KeyKind, mapCredentialOptionName } from "../credential-kinds.ts";
import { keychainForms } from "../keychain-forms.ts";
import { useKeyOptions } from "../use-key-options.ts";

/** Long enough for the New Key screen to slide out. */
const REOPEN_DELAY_MS = 250;

interface KeyFieldProps {
  kind: KeyKind;
  root: Host | Group | Identity;
  /** For usage events, where it is not the form of `root`. */
  screenLocation?: string;
  clearsOnTabSwitch?: boolean;
  /** The record's own key. */
  value: AnyKey | null;
  /** The own key, or an inherited one. */
  effectiveKey: AnyKey | null;
  disabled: boolean;
  inputRef: RefObject<HTMLInputElement | null>;
  onChange: (key: AnyKey) => void;
  /**
   * The parent decides whether this drops a key or only closes the field.
   */
  onRemove: () => void;
}

/** Picks a key of one kind, or makes one in the New Key screen. */
export function KeyField({ kind, root, effectiveKey, inputRef, onChange, ...props }: KeyFieldProps) {
  // May be absent. The field then offers no way to create a key and renders no slider.
  const { KeysForm } = keychainForms;
  // The label carries the text handed over by the list into the new key's form.
  const [newKey, setNewKey] = useState({ isOpen: false, label: "" });
  const reopenList = () => {
    inputRef.current?.focus();
    inputRef.current?.click();
  };
  // A truthy argument from the slider or the form asks for the list again. The label is kept, so
  // the form does not change while it slides out.
  const close = (reopensList?: unknown) => {
    setNewKey((opened) => ({ ...opened, isOpen: false }));
    if (reopensList) setTimeout(reopenList, REOPEN_DELAY_MS);
  };
  const location = `Autocomplete on New ${root.nameInAnalytic} Screen`;
  return (
    <>
      <EntityAutocomplete
        autocompleteFieldName={kind}
        autocompletePlaceholder={effectiveKey?.label || mapCredentialOptionName[kind]}
        autocompleteValue={props.value}
        entityOptions={useKeyOptions(kind)}
        editableEntity={root}
        startAdornment={createElement(mapCredentialOptionIcon[kind])}
        createEntityLabel={mapCredentialOptionName[kind]}
        certificateScreenLocation={props.screenLocation ?? `Edit ${root.nameInAnalytic}`}
        newKeyLocation={location}
        newCertificateLocation={location}
        keyFieldRef={inputRef}
        isMultiLine
        isRemovableWhenEmpty={!effectiveKey}
        disabled={props.disabled}
        changeEntity={onChange}
        createNewEntity={KeysForm && ((label = "") => setNewKey({ isOpen: true, label }))}
        onRemove={props.onRemove}
      />
      {KeysForm && (
        <FormSlider open={newKey.isOpen} onClose={close}>
          <KeysForm
            keysOpen
            clearsOnTabSwitch={props.clearsOnTabSwitch}
            keyType={kind}
            label={newKey.label}
            onKeyChanged={(key) => {
              // The key is handed up first, then the form closes without an argument, so the list
              // stays shut.
              onChange(key);
              close();
            }}
            onClose={close}
          />
        </FormSlider>
      )}
    </>
  );
}
