/*
 * Lays out a group's form: name and parent, the cloud card and the protocol sections. They all
 * work on one form object: edits made here go to form.updateForm, and the values shown are read
 * from form.editableEntity.
 */
import type { Group } from "#shared/records/group.ts";
import { IdentityAutocompleteProvider } from "../../credentials/index.ts";
import { type EntityForm, FormIconRow, FormSection, useFocusAfterSlide } from "../../forms/index.ts";
import { FormInputField } from "../../kit/index.ts";
import { CloudConfigForm } from "../cloud/cloud-config-form.tsx";
import { ProtocolSections, type ProtocolSectionsProps } from "../settings/protocol-sections.tsx";
import { ParentGroupField } from "./parent-group-field.tsx";

interface GroupFormContentProps extends Pick<ProtocolSectionsProps, "isOnHostsPage" | "hideConfig"> {
  form: EntityForm<Group>;
  /** Called for Enter in the name of a group that can be saved. */
  onDone: () => unknown;
  /** The group takes over settings of some hosts, and nothing else. */
  isSuggested?: boolean;
}

/** The cards of a group's form. */
export function GroupFormContent({ form, onDone, isSuggested, ...options }: GroupFormContentProps) {
  const { editableEntity: group } = form;
  const isNew = group.local_id === null;
  const label = form.field("label", { required: true });
  // The name of a new group gets the focus in one of two ways: through autoFocus on the Hosts
  // page, through this hook elsewhere. The two conditions exclude each other, and a stored group
  // meets neither.
  useFocusAfterSlide(label.inputRef, isNew && !options.isOnHostsPage);
  // In the name field, an Enter pressed while an input method is composing only accepts the
  // composed text. The isComposing test keeps it from finishing the form.
  return (
    <IdentityAutocompleteProvider current={group}>
      <FormSection title="General">
        <FormIconRow icon="group">
          <FormInputField
            {...label}
            placeholder="Label"
            autoFocus={isNew && options.isOnHostsPage}
            onKeyDown={({ key, nativeEvent }) =>
              key === "Enter" && !nativeEvent.isComposing && form.isValid && onDone()
            }
          />
        </FormIconRow>
        <ParentGroupField
          record={group}
          disabled={form.isDisabled}
          onChange={(parent_group) => form.updateForm({ parent_group })}
        />
      </FormSection>
      {!isSuggested && (
        <CloudConfigForm
          cloudConfig={group.cloud_config}
          shouldDisableFormFields={form.isDisabled}
          onConfigChange={(cloud_config) => form.updateForm({ cloud_config })}
        />
      )}
      <ProtocolSections form={form} {...options} />
    </IdentityAutocompleteProvider>
  );
}
