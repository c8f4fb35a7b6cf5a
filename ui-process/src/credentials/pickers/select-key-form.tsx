/*
 * Draws the picker for SSH and hardware keys, with a second form that slides over it for making a
 * new key. A listed key and a newly made one both end in the same local function, which hands the
 * key to the caller and then closes the picker. The filters and the open state of the slider live
 * in this component alone, so they start afresh each time it is mounted.
 */
import { createElement, useMemo, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { applySharingMode, type CredentialsOwner } from "#shared/vaults/credentials-placement.ts";
import { FormSlider, FormStage, PickerList, SelectEntityForm, useEntitySelector } from "../../forms/index.ts";
import { PickerItem, useMaybeInsideEntity } from "../../kit/index.ts";
import { getDefaultFilter } from "../../lists/index.ts";
import { mapCredentialOptionIcon } from "../credential-icons.ts";
import type { AnyKey } from "../credential-kinds.ts";
import { keychainForms } from "../keychain-forms.ts";
import { getFilteredKeys } from "./credential-filters.ts";

/** Picks one of the keys that the surrounding record may use, or makes one. */
export function SelectKeyForm({ onClick, onClose }: { onClick: (key: AnyKey) => void; onClose: () => void }) {
  // This can be undefined. The list then gets no add handler and the slider is not drawn, so the
  // picker only offers existing keys.
  const { KeySubForm } = keychainForms;
  const dispatch = useDispatch();
  const owner = useMaybeInsideEntity<CredentialsOwner>();
  const sshKeys = useEntitySelector("sshKey");
  const hardwareKeys = useEntitySelector("hardwareKey");
  // SSH keys come before hardware keys. This unfiltered list also decides whether the empty state
  // applies, so filters that hide every key do not make the keychain look empty.
  const keys = useMemo(() => [...sshKeys, ...hardwareKeys], [sshKeys, hardwareKeys]);
  const [filters, setFilters] = useState(getDefaultFilter);
  const [isAdding, setAdding] = useState(false);
  const stopAdding = () => setAdding(false);
  const addKey = () => {
    dispatch(analytics("newKeyButtonPressed", { newKeyLocation: "KeyPicker" }));
    setAdding(true);
  };
  // A key made in the slider arrives here wrapped in an SshKey, so callers get a record in both
  // cases. Closing the whole picker takes the slider with it, which is why that path does not
  // reset isAdding.
  const pick = (key: AnyKey) => {
    onClick(key);
    onClose();
  };
  return (
    <FormStage>
      <SelectEntityForm
        title="Select keys"
        vault={owner && applySharingMode(owner)}
        filters={filters}
        onFiltersChanged={(change) => setFilters({ ...filters, ...change })}
        add={{
          isEmpty: keys.length === 0,
          icon: createElement(mapCredentialOptionIcon.key),
          title: "Create a key",
          description:
            "Import an SSH key from a file or paste it from the clipboard to connect to Hosts in one click.",
          newButtonContent: "New Key",
          onAdd: KeySubForm && addKey,
        }}
        onClose={onClose}
      >
        <PickerList label="Keys">
          {getFilteredKeys(keys, filters).map((key) => (
            <PickerItem
              key={key.entityLocalPath}
              icon={key instanceof SshKey ? "key" : "sep_key"}
              title={key.label}
              subtitle={key.type}
              onClick={() => pick(key)}
            />
          ))}
        </PickerList>
      </SelectEntityForm>
      {KeySubForm && (
        <FormSlider open={isAdding} onClose={stopAdding}>
          <KeySubForm onKeyCreated={(key) => pick(new SshKey(key))} onClose={stopAdding} />
        </FormSlider>
      )}
    </FormStage>
  );
}
