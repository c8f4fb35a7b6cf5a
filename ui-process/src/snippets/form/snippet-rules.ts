/*
 * Holds the rules that the self-saving form and the form saved on request share: when a snippet
 * may be saved, and what a change of vault clears.
 */
import { useSelector } from "react-redux";
import type { Snippet } from "#shared/records/snippet.ts";
import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import type { EntityForm } from "../../forms/index.ts";

export const SNIPPET_FORM_ORIGIN = "Create Snippet Screen";

export function useIsSnippetValid(): (snippet: Snippet) => boolean {
  const editableVaults = useSelector(editableVaultsSelector);
  // Only a script with no characters at all is refused; a single space passes. The rights are
  // those of the latest render.
  return (snippet) => snippet.script !== "" && canUpdate(snippet, editableVaults);
}

/** The package and the targets lie in the vault that a new snippet leaves. */
export function changeSnippetVault(form: EntityForm<Snippet>, target: VaultConfig): void {
  void form.updateForm({ ...applyVaultConfig(target), package: null, targetHosts: null });
}
