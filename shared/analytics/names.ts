/*
 * Translates ids and internal names of vaults, wizard steps, forwarding rules, snippet packages,
 * install sources and fonts into the values reported to analytics. The functions are independent
 * lookups, and unlisted names get a fallback instead of an error.
 */
import type { PortForwardingRule } from "../records/port-forwarding-rule.ts";
import type { SnippetFields } from "../records/snippet.ts";
import { PERSONAL_VAULT_ID } from "../records/vault.ts";

/** The id of a record's vault, unless that is the personal vault or the team's default one. */
export function getHostCustomVaultIdForAnalytics(
  record: { encrypted_with: number | null },
  vaults: readonly { id: number | null; encryptionKeyId: number | null; isDefault: boolean }[],
): number | undefined {
  // Records refer to a vault by its encryption key, not its id. With keys 5 (default) and 6 (id
  // 2), a record under 6 gives 2, and one under 5 or an unknown key gives undefined.
  const vault = vaults.find(({ encryptionKeyId }) => encryptionKeyId === record.encrypted_with);
  return vault?.isDefault ? undefined : (vault?.id ?? undefined);
}

export function getChangeToVaultValueType(vault: { id: number | null }): "Personal" | "Not-personal" {
  return vault.id === PERSONAL_VAULT_ID ? "Personal" : "Not-personal";
}

const wizardSteps = new Map([
  ["local_port", "Local Port"],
  ["remote_port", "Remote Port"],
  ["destination", "Destination Host"],
  ["service_host", "Select Host"],
]);

export function prepareWizardStepToAnalytics(step: string): string {
  // A step that is not in the map is reported as "Label".
  return wizardSteps.get(step) ?? "Label";
}

export function preparePFRuleType(type: PortForwardingRule["pfRuleType"]): "Local" | "Remote" | "Dynamic" {
  if (type === "local") return "Local";
  return type === "remote" ? "Remote" : "Dynamic";
}

/** -1 stands for a package that the server has not numbered yet. */
export function getSnippetPackageId(snippet: Pick<SnippetFields, "package">): number | null {
  // A missing package is passed through as it is. `??` replaces just a missing id, so an id of 0
  // would stay 0.
  return snippet.package && (snippet.package.id ?? -1);
}

/**
 * The fallback for install sources that the map below does not list, such as "Custom Linux
 * Distribution".
 */
const websiteSource = { displayName: "Website", analyticsValue: "VellmarWebsite" };

const installSources = new Map([
  ["App Store", { displayName: "Mac App Store", analyticsValue: "MacAppStore" }],
  ["Windows Store", { displayName: "Microsoft Store", analyticsValue: "MicrosoftAppStore" }],
  ["Snapcraft", { displayName: "Snapcraft", analyticsValue: "Snapcraft" }],
  ["Flatpak", { displayName: "Flatpak", analyticsValue: "Flatpak" }],
  ["Debian Package", { displayName: "Debian Package", analyticsValue: "DebianPackage" }],
]);

export function getInstallSourceDisplayName(installSource: string): string {
  return (installSources.get(installSource) ?? websiteSource).displayName;
}

const fonts = new Map([
  ["Source Code Pro", "Source Code Pro Regular"],
  ["Fira Mono", "Fira Mono Medium"],
  ["Dejavu Sans Mono", "DejaVu Sans Mono"],
]);

export function getFontAnalyticsName(fontFamily: string): string {
  // Fonts without an entry are reported under their own family name.
  return fonts.get(fontFamily) ?? fontFamily;
}
