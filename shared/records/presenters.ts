import type { GroupWithChildren } from "./group-with-children.ts";
import type { HardwareKey } from "./hardware-key.ts";
import type { Host } from "./host.ts";
import type { Identity } from "./identity.ts";
import type { KnownHost } from "./known-host.ts";
import type { MultiKeyFields } from "./multi-key.ts";
import type { PortForwardingRule } from "./port-forwarding-rule.ts";
import { firstLineWithRegularCharacters, type Snippet } from "./snippet.ts";
import type { SnippetsPackage } from "./snippets-package.ts";
import type { SshKey } from "./ssh-key.ts";

/** How a list shows records of one kind, and the placeholder for an empty label in their form. */
export interface EntityPresenter<Entity> {
  label(entity: Entity): string;
  /** The second line; may be empty. */
  description(entity: Entity): string;
  placeholder(): string;
  /** The name of the icon. */
  icon(entity: Entity): string;
}

export const HostPresenter: EntityPresenter<Host> = {
  label: ({ displayLabel }) => displayLabel,
  description: ({ description }) => description,
  placeholder: () => "Enter IP or Hostname...",
  icon: ({ os_name }) => os_name || "unknown",
};

export const groupPresenter: EntityPresenter<GroupWithChildren> = {
  label: ({ label }) => label,
  description: ({ children_hosts: { length } }) => `${length} ${length === 1 ? "Host" : "Hosts"}`,
  placeholder: () => "Add a label...",
  icon: () => "group",
};

export const KnownHostPresenter: EntityPresenter<KnownHost> = {
  label: ({ hostnames }) => hostnames,
  // Without its marker, a revoked key would look like a trusted one.
  description: ({ marker }) => marker,
  placeholder: () => "",
  icon: () => "fingerprint",
};

export const identityPresenter: EntityPresenter<Identity> = {
  label: ({ displayLabel }) => displayLabel,
  description: ({ authMethod }) => authMethod,
  placeholder: () => "Add a label...",
  icon: () => "identity",
};

export const snippetPresenter: EntityPresenter<Snippet> = {
  label: ({ displayLabel }) => displayLabel,
  // Without a label, the script's first line is already shown as the label.
  description: ({ label, script }) => (label ? firstLineWithRegularCharacters(script) : ""),
  placeholder: () => "Set a Label or Script...",
  icon: () => "snippet",
};

export const sshKeyPresenter: EntityPresenter<SshKey> = {
  label: ({ label }) => label,
  description: ({ type }) => type,
  placeholder: () => "Add a label...",
  icon: ({ type }) => (type.includes("-SK") ? "hardware_key" : "key"),
};

export const hardwareKeyPresenter: EntityPresenter<HardwareKey> = {
  label: ({ label }) => label,
  description: ({ type }) => type,
  placeholder: () => "Add a label...",
  icon: () => "sep_key",
};

/** For lists that hold keys of both kinds. */
export const keyPresenter: EntityPresenter<SshKey | HardwareKey> = {
  ...hardwareKeyPresenter,
  icon: (key) => (key.entityName === "sshKey" ? sshKeyPresenter.icon(key) : hardwareKeyPresenter.icon(key)),
};

export const MultiKeyPresenter = (teamName: string | undefined): EntityPresenter<MultiKeyFields> => ({
  label: () => `${teamName || "Team"} MultiKey`,
  description: ({ username }) => username || "No username",
  placeholder: () => "",
  icon: () => "key",
});

export const snippetsPackagePresenter: EntityPresenter<SnippetsPackage> = {
  label: ({ label }) => label,
  description: ({ snippets_count: count }) => `${count ?? 0} ${count === 1 ? "snippet" : "snippets"}`,
  placeholder: () => "Set a package name...",
  icon: () => "snippets_package",
};

export const PortForwardingRulePresenter: EntityPresenter<PortForwardingRule> = {
  label: ({ label, isValid, rule }) => (!label && isValid ? rule : label),
  description: ({ isValid, rule }) => (isValid ? rule : ""),
  placeholder: () => "Enter IP or Hostname...",
  icon: ({ status, pfRuleType }) => `${status === "connected" ? "connected_" : ""}${pfRuleType}_pf`,
};
