/*
 * Shows a short form for one host: address, label, parent group and SSH port. `useCommonForm`
 * holds the edited record; the fields take their values from it and write changes back through it.
 * A host counts as new while its `local_id` is null, which changes the title and puts the focus on
 * the address.
 */
import { mdiFolderOutline } from "@mdi/js";
import { Host } from "#shared/records/host.ts";
import { HostPresenter } from "#shared/records/presenters.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { applyChangeVault } from "#shared/vaults/credentials-placement.ts";
import {
  EntityAutocomplete,
  type EntityForm,
  EntityFormPanel,
  FormIconRow,
  FormSection,
  isValidPort,
  useCommonForm,
  useEntitySelector,
} from "../forms/index.ts";
import { createPathIcon, FormInputField } from "../kit/index.ts";

const GroupIcon = createPathIcon("GroupIcon", mdiFolderOutline);

/**
 * Spaces alone do not count, so a host with a blank address is not valid for saving.
 */
const hasAddress = (host: Host) => host.address.trim() !== "";

/** Edits the host that the screen's panel was opened on, and saves it by itself. */
export function HostPanel({ onClose }: { onClose: () => unknown }) {
  const form = useCommonForm({ formType: "host", entityClass: Host, isValidForSaving: hasAddress });
  const host = form.editableEntity;
  const isNew = host.local_id === null;
  // The group does not follow the host into another vault. `group: null` stands after the spread
  // so that it wins over a group in the result of `applyChangeVault`.
  const onChangeVault = (target: VaultConfig) =>
    form.updateForm({ ...applyChangeVault(host, target), group: null });

  return (
    <EntityFormPanel
      form={form}
      title={isNew ? "New Host" : "Host Details"}
      onClose={onClose}
      onChangeVault={onChangeVault}
    >
      <FormSection title="Address">
        <FormIconRow icon={HostPresenter.icon(host)}>
          <FormInputField
            {...form.field("address", { required: true })}
            placeholder="IP or Hostname"
            autoFocus={isNew}
          />
        </FormIconRow>
      </FormSection>
      <FormSection title="General">
        <FormInputField {...form.field("label")} placeholder="Label" />
        <ParentGroupField form={form} />
      </FormSection>
      <FormSection title="SSH">
        <FormInputField
          {...form.field("ssh_config.port")}
          placeholder="Port"
          onChange={({ target: { value } }) => {
            // Empty text has to pass as well, or the port could not be cleared. "2222" is stored
            // as 2222, while "" becomes 0 and then null. Other invalid text leaves the stored port
            // as it was.
            if (value === "" || isValidPort(value))
              void form.setField("ssh_config.port", Number(value) || null);
          }}
        />
      </FormSection>
    </EntityFormPanel>
  );
}

/**
 * Takes the chosen group from the edited record and keeps no copy, so the field also empties when
 * a change of vault clears the group.
 */
function ParentGroupField({ form }: { form: EntityForm<Host> }) {
  return (
    <EntityAutocomplete
      autocompleteFieldName="group"
      autocompletePlaceholder="Parent Group"
      startAdornment={<GroupIcon />}
      entityOptions={useEntitySelector("groups")}
      autocompleteValue={form.editableEntity.group}
      editableEntity={form.editableEntity}
      disabled={form.isDisabled}
      changeEntity={(group) => form.updateForm({ group })}
      onRemove={() => form.updateForm({ group: null })}
    />
  );
}
