import { getEnvironment } from "#shared/environment/environment.ts";
import type { Host } from "#shared/records/host.ts";
import { SFTP_TAB_ID } from "#shared/state/navigation.ts";
import type { TabRecord } from "#shared/state/tab-record.ts";

export type PaletteItem =
  | { action: "NEW_CONNECTION"; title: string; icon: string; host: Host }
  | { action: "JUMP_TO_TAB"; title: string; icon?: string; path: string; tab?: TabRecord }
  | { action: "QUICK_CONNECT" | "NEW_TERMINAL" | "NEW_SERIAL"; title: string; icon: string };

/** Items are made when they are drawn or chosen: there may be thousands of hosts, and a new list at every key. */
export interface PaletteGroup {
  title: string;
  count: number;
  itemAt(index: number): PaletteItem;
}

const TABS_TITLE = "Tabs";

export const ITEM_HEIGHT = 33;
/** The title of a group, and the divider above all titles but the first. */
export const TITLE_HEIGHT = 26;
export const DIVIDER_HEIGHT = 21;
export const END_SPACE = 10;

interface Matches {
  text: string;
  hosts: readonly Host[];
  tabs: readonly TabRecord[];
  /** Where the "Vaults" tab leads. */
  homePath: string;
}

export function buildCommandPaletteGroups({ text, hosts, tabs, homePath }: Matches): PaletteGroup[] {
  const { isSandbox, isSerialAvailable } = getEnvironment();
  const fixedTabs = [
    { title: "Vaults", icon: "vault-tab", path: homePath },
    { title: "SFTP", icon: "sftp", path: SFTP_TAB_ID },
  ].filter(({ title }) => title.toLowerCase().includes(text.trim().toLowerCase()));
  const allTabs = [...fixedTabs, ...tabs.map((tab) => ({ title: tab.title, path: tab.id, tab }))];

  const quick: PaletteItem[] = [];
  if (text.trim()) quick.push({ action: "QUICK_CONNECT", title: text, icon: "connect" });
  if (!isSandbox) quick.push({ action: "NEW_TERMINAL", title: "Local Terminal", icon: "local" });
  if (isSerialAvailable) quick.push({ action: "NEW_SERIAL", title: "Serial", icon: "serial" });

  return [
    groupOf("Hosts", hosts, (host) => ({
      action: "NEW_CONNECTION",
      title: host.displayLabel,
      icon: host.os_name,
      host,
    })),
    groupOf(TABS_TITLE, allTabs, (tab) => ({ action: "JUMP_TO_TAB", ...tab })),
    groupOf("Quick connect", quick, (item) => item),
  ].filter(({ count }) => count > 0);
}

function groupOf<Source>(
  title: string,
  sources: readonly Source[],
  toItem: (source: Source) => PaletteItem,
): PaletteGroup {
  return { title, count: sources.length, itemAt: (index) => toItem(sources[index]!) };
}

export const countItems = (groups: readonly PaletteGroup[]) =>
  groups.reduce((sum, { count }) => sum + count, 0);

/** The position of the first open tab; 0 if none matches. */
export function findFirstTab(groups: readonly PaletteGroup[]): number {
  const index = groups.findIndex(({ title }) => title === TABS_TITLE);
  return countItems(groups.slice(0, Math.max(0, index)));
}

/** The item at a position of the whole list; `heading` is set for the first one of a group. */
export function rowAt(
  groups: readonly PaletteGroup[],
  position: number,
): { item: PaletteItem; heading?: string } | undefined {
  let index = position;
  for (const group of groups) {
    if (index < group.count)
      return { item: group.itemAt(index), heading: index === 0 ? group.title : undefined };
    index -= group.count;
  }
  return undefined;
}

export function getCommandPaletteListHeight(
  groups: readonly PaletteGroup[],
  windowHeight: number,
  isJumpTo: boolean,
): number {
  const available = 0.8 * windowHeight - 100;
  const content =
    countItems(groups) * ITEM_HEIGHT +
    groups.length * (TITLE_HEIGHT + DIVIDER_HEIGHT) -
    DIVIDER_HEIGHT +
    END_SPACE;
  if (isJumpTo) return Math.min(content, available);
  return windowHeight <= 560 && content > available ? available : Math.min(content, 350);
}
