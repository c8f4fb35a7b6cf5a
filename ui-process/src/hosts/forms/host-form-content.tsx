/*
 * Lays out the cards of a host's form for both the self-saving panel and the sub-form, which
 * differ in how the address gets its focus. Text inputs take their wiring from form.field, while
 * the selectors read the editable host and write back through setField or updateForm. The hook for
 * the suggested group returns two parts that belong together: the opener goes to the protocol
 * sections, and the slider is rendered last, inside the provider of the identities.
 */
import { IpVersionToggle } from "#shared/feature-toggles.ts";
import { AUTO, type Host, IPV4, IPV6 } from "#shared/records/host.ts";
import { HostPresenter } from "#shared/records/presenters.ts";
import { IdentityAutocompleteProvider } from "../../credentials/index.ts";
import { type EntityForm, FormIconRow, FormSection, useFocusAfterSlide } from "../../forms/index.ts";
import { ButtonMenuSelector, defineStyles, FormInputField, Select } from "../../kit/index.ts";
import { useSuggestedGroupForm } from "../group-suggestion/use-suggested-group-form.tsx";
import { ProtocolSections, type ProtocolSectionsProps } from "../settings/protocol-sections.tsx";
import { BackspaceIcon } from "./form-icons.ts";
import { ParentGroupField } from "./parent-group-field.tsx";
import { TagsField } from "./tags-field.tsx";

const ipVersionFamilySelectItems = [
  { name: "Auto", value: AUTO },
  { name: "IPv4", value: IPV4 },
  { name: "IPv6", value: IPV6 },
];

// Room for the label, which stands on the upper edge.
const useStyles = defineStyles()({ ipVersion: { "&&": { marginTop: 15 } } });

interface HostFormContentProps
  extends Pick<ProtocolSectionsProps, "isOnHostsPage" | "isOpenedFromEmptyScreen"> {
  form: EntityForm<Host>;
  /**
   * True where the form slides in over another one. The address then never uses autoFocus.
   */
  isSubForm?: boolean;
}

/** The cards of a host's form. */
export function HostFormContent({ form, isSubForm = false, ...options }: HostFormContentProps) {
  const { classes } = useStyles();
  const { editableEntity: host, isDisabled } = form;
  // A host without a local_id has not been stored yet.
  const isNew = host.local_id === null;
  const address = form.field("address", { required: true });
  // At most one of two ways sets the focus. A new host in a sub-form waits here for the end of the
  // slide; outside a sub-form, autoFocus below does it, also for a stored host that was opened
  // from the empty screen.
  useFocusAfterSlide(address.inputRef, isNew && isSubForm);
  // The remaining options go unchanged to this hook and to the protocol sections, so both see the
  // same page context.
  const suggestedGroup = useSuggestedGroupForm(form, options);
  return (
    <IdentityAutocompleteProvider current={host}>
      <FormSection title="Address">
        <FormIconRow icon={HostPresenter.icon(host)}>
          <FormInputField
            {...address}
            placeholder="IP or Hostname"
            spellCheck={false}
            autoFocus={(isNew || options.isOpenedFromEmptyScreen) && !isSubForm}
          />
        </FormIconRow>
        {IpVersionToggle.value() && (
          <Select
            label="IP Version"
            className={classes.ipVersion}
            items={ipVersionFamilySelectItems}
            value={host.ip_version}
            disabled={isDisabled}
            onChange={(version) => form.setField("ip_version", version)}
          />
        )}
      </FormSection>
      <FormSection title="General">
        <FormInputField {...form.field("label")} placeholder="Label" />
        <ParentGroupField
          record={host}
          disabled={isDisabled}
          onChange={(group) => form.updateForm({ group })}
        />
        <TagsField tags={host.tags} disabled={isDisabled} onChange={(tags) => form.updateForm({ tags })} />
        <ButtonMenuSelector
          icon={<BackspaceIcon />}
          title="Backspace"
          isActive={host.backspace !== "default"}
          enabledTitle="Ctrl+H"
          enableTitle="Ctrl+H"
          disabledTitle="Default"
          disableTitle="Default"
          disabled={isDisabled}
          menuItemHandler={(isLegacy) => form.updateForm({ backspace: isLegacy ? "legacy" : "default" })}
        />
      </FormSection>
      <ProtocolSections form={form} {...options} onCreateGroup={suggestedGroup.open} />
      {suggestedGroup.slider}
    </IdentityAutocompleteProvider>
  );
}
