/*
 * Edits the label of a snippets package in a panel that saves by itself. The common form holds the
 * entity and asks the validity check before saving, and a saved entity is reported to analytics.
 * The editable vaults are read through a selector, so a change of rights renders the form anew
 * with a new check.
 */
import { useRef } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { snippetsLengthSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import {
  EntityFormPanel,
  FormIconRow,
  FormSection,
  useCommonForm,
  useFocusAfterSlide,
} from "../../forms/index.ts";
import { InputField } from "../../kit/index.ts";
import type { SnippetCommands } from "../screen/use-snippet-commands.ts";
import { useFormMenuItems } from "../screen/use-snippet-menu-items.tsx";

export function SnippetsPackageForm({
  commands,
  onClose,
}: {
  commands: SnippetCommands;
  onClose: () => unknown;
}) {
  // The store itself is taken, and not a selector, because the count in the report is wanted as it
  // is after saving. Subscribing to it would render the form at changes that it does not display.
  const { dispatch, getState } = useStore<RootState>();
  const editableVaults = useSelector(editableVaultsSelector);
  const form = useCommonForm<SnippetsPackage>({
    formType: "snippetsPackage",
    entityClass: SnippetsPackage,
    // Trimming applies to the check and not to the stored value: a label of two spaces is refused,
    // while " web " passes and keeps its spaces.
    isValidForSaving: (each) => each.label.trim() !== "" && canUpdate(each, editableVaults),
    handleEntitySaved: ({ savedEntity }) =>
      dispatch(
        analytics("snippetPackageCreated", {
          isSharedEntity: toYesOrNo(savedEntity.is_shared),
          snippetPackages: snippetsLengthSelector(getState()),
          packageOrigin: "Package Create Form",
          predefinedSnippetPackageID: savedEntity.analytics_id,
        }),
      ),
  });
  const menuItems = useFormMenuItems(form, commands);
  const label = useRef<HTMLInputElement>(null);
  useFocusAfterSlide(label);
  return (
    <EntityFormPanel
      form={form}
      title={form.editableEntity.local_id === null ? "New Package" : "Edit Package"}
      menuItems={menuItems}
      onClose={onClose}
    >
      <FormSection>
        <FormIconRow icon="snippets_package">
          <InputField {...form.field("label", { required: true })} fullWidth inputRef={label} label="Label" />
        </FormIconRow>
      </FormSection>
    </EntityFormPanel>
  );
}
