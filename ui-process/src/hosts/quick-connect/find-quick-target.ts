import { parseQuickConnectHost } from "#shared/connecting/quick-connect.ts";
import type { Host } from "#shared/records/host.ts";
import { exactnessOf } from "../../lists/index.ts";

interface Found {
  /** All saved hosts. */
  hosts: readonly Host[];
  /** What the line, as a search, has left on the screen. */
  shownHosts: readonly Host[];
  hasShownGroups: boolean;
}

/** Where a line in the search field leads to: to a host, which may be saved, or to the list if that must be asked. */
export function findQuickTarget(
  line: string,
  { hosts, shownHosts, hasShownGroups }: Found,
): { host: Host; isSaved: boolean } | "list" {
  const typed = { host: parseQuickConnectHost(line), isSaved: false };
  const text = line.trim().toLowerCase();
  const isAddress = /[.:@]/.test(text) || /^ssh\s/.test(text);
  // The other hosts on the screen may only have the name among their tags, or as a part of theirs.
  const named = shownHosts.filter((host) => exactnessOf(line, host) === 2);
  const found = named.length === 1 ? named : shownHosts;
  const meant = isAddress ? hosts.filter((host) => exactnessOf(line, host) > 0) : found;
  if (meant.length === 1) return { host: meant[0]!, isSaved: true };
  const mustChoose = meant.length > 1 || (!isAddress && hasShownGroups);
  return mustChoose ? "list" : typed;
}
