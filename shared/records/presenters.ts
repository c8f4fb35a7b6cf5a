import type { Identity } from "./identity.ts";
import { isSKKey } from "./key-types.ts";
import { firstLineWithRegularCharacters, type Snippet } from "./snippet.ts";
import type { SnippetsPackage } from "./snippets-package.ts";
import type { SshKey } from "./ssh-key.ts";

/** How a list shows its records, and what their form calls an empty label. */
export interface EntityPresenter<Entity> {
  label(entity: Entity): string;
  /** The second line; may be empty. */
  description(entity: Entity): string;
  placeholder(): string;
  /** The name of the icon. */
  icon(entity: Entity): string;
}

export const identityPresenter: EntityPresenter<Identity> = {
  label: ({ displayLabel }) => displayLabel,
  description: ({ authMethod }) => authMethod,
  placeholder: () => "Add a label...",
  icon: () => "identity",
};

export const snippetPresenter: EntityPresenter<Snippet> = {
  label: ({ displayLabel }) => displayLabel,
  // Without a label, the line is the label already.
  description: ({ label, script }) => (label ? firstLineWithRegularCharacters(script) : ""),
  placeholder: () => "Set a Label or Script...",
  icon: () => "snippet",
};

export const sshKeyPresenter: EntityPresenter<SshKey> = {
  label: ({ label }) => label,
  description: ({ type }) => type,
  placeholder: () => "Add a label...",
  icon: ({ private_key }) => (isSKKey(private_key) ? "hardware_key" : "key"),
};

export const snippetsPackagePresenter: EntityPresenter<SnippetsPackage> = {
  label: ({ label }) => label,
  description: ({ snippets_count: count }) => `${count ?? 0} ${count === 1 ? "snippet" : "snippets"}`,
  placeholder: () => "Set a package name...",
  icon: () => "snippets_package",
};
