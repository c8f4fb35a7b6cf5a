import { useMemo } from "react";
import { useSelector } from "react-redux";
import { setSnippetsPackage } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { tagsWithPermissionSelector } from "#shared/state/tags-filter.ts";
import { extractVaultConfig } from "#shared/vaults/vault-record.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { type EntityForm, useEntitySelector } from "../../forms/index.ts";
import { CloseIcon, CreatableSelect, IconButton } from "../../kit/index.ts";
import { PackageIcon } from "../snippet-icons.ts";

/** Offers the packages of the snippet's vault and the tags of hosts, and makes a new package of any other name. */
export function PackageField({ form }: { form: EntityForm<Snippet> }) {
  const runner = useWorkflows();
  const packages = useEntitySelector("snippetsPackages");
  const tags = useSelector(tagsWithPermissionSelector);
  const options = useMemo(
    () => [...new Set([...packages, ...tags].map(({ label }) => label))],
    [packages, tags],
  );
  const snippet = form.editableEntity;

  async function choose(label: string | undefined): Promise<void> {
    if (!label) return form.setField("package", null);
    const existing = packages.find((each) => each.label === label);
    if (existing) return form.setField("package", existing);
    const created = new SnippetsPackage({ label, ...extractVaultConfig(snippet) });
    // A form that is saved on request may be discarded, so its new package is stored only with the snippet.
    if (form.isManualSave) return form.setField("package", created);
    const stored = await noticingFailure(
      runner,
      "The package was not created",
      dispatchRequest(runner, setSnippetsPackage, created),
    );
    if (stored) await form.setField("package", stored);
  }

  const remove = snippet.package && !form.isDisabled && (
    // Not for Tab, which leads to the script: its first space would remove the package. Keys remove it in the field.
    <IconButton
      size="small"
      color="regularLight"
      aria-label="Remove"
      tabIndex={-1}
      onClick={() => choose(undefined)}
    >
      <CloseIcon width={10} height={10} />
    </IconButton>
  );
  return (
    <CreatableSelect
      isChosenByTab
      aria-label="Package"
      placeholder="Add a Package"
      startAdornment={<PackageIcon />}
      endAdornment={remove}
      isDisabled={form.isDisabled}
      options={options}
      value={snippet.package ? [snippet.package.label] : []}
      noOptionsMessage="Create a new package by typing the name"
      onAdd={(label) => choose(label.trim())}
      onRemove={() => choose(undefined)}
    />
  );
}
