/*
 * Builds the context menu for the hosts and groups that were right-clicked. The selection is split
 * into hosts and groups once, and its size and kinds decide which entries exist, while vault
 * permissions decide which of them are visible. Duplicate and Copy Link read the records through
 * readSaved at the moment of the click, because the open form may hold newer values than the items
 * the menu was opened with. Holding Alt is tracked while the menu is mounted and changes what the
 * connect entries are given.
 */
import { useEffect, useMemo, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { Group, withoutChildren } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { workspaceTerminalTabs } from "#shared/state/terminals-selectors.ts";
import { hideCopyLinkInfo, isCopyLinkInfoVisibleSelector } from "#shared/state/ui.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete, canUpdate } from "#shared/vaults/permissions.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { KeyCaps } from "../../base/shortcuts/key-caps.tsx";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { DuplicateIcon, type MenuItemRecord, PencilIcon, TrashIcon } from "../../kit/index.ts";
import { EntitiesContextMenu, type useEntitiesMenu } from "../../lists/index.ts";
import { useCollaborateItem } from "../../team/use-collaborate-item.tsx";
import { getEditTitle, useVaultContextMenuItems } from "../../vaults/index.ts";
import { pullFromCloudItem } from "../cloud/pull-from-cloud-item.tsx";
import { removeHostsAndGroups, requestDuplicates } from "../host-commands.ts";
import { type HostOrGroup, type HostsAndGroups, splitHostsAndGroups } from "../hosts-and-groups.ts";
import { connectMenuItems } from "./connect-menu-items.tsx";
import { LinkIcon } from "./hosts-icons.ts";

type MenuState = ReturnType<typeof useEntitiesMenu<HostOrGroup>>;

interface HostsMenuProps extends Pick<MenuState, "menuProps"> {
  menu: NonNullable<MenuState["menu"]>;
  onEdit(entity: HostOrGroup): void;
  /** Saves the open form first. */
  readSaved(entities: readonly HostOrGroup[]): Promise<HostsAndGroups>;
}

const COPY_LINK_INFO =
  "Share host details with your teammate or add it into your documentation to connect in one click.";

/** The right-click menu of a host, a group or a selection. */
export function HostsMenu({ menu: { items, wizardID }, menuProps, onEdit, readSaved }: HostsMenuProps) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const editableVaults = useSelector(editableVaultsSelector);
  const workspaceTabs = useSelector((state: RootState) => workspaceTerminalTabs(state, windowId()));
  const isCopyLinkInfoVisible = useSelector(isCopyLinkInfoVisibleSelector);
  const collaborateItem = useCollaborateItem();
  const newWindow = useIsAltHeld();
  const closeMenu = menuProps.onClose;

  // Leaves out what the user may not update, so with one editable host and one group from a
  // read-only vault the vault entries get the host alone. Groups go in without their children. The
  // memo keeps the array the same across renders caused by other state, such as Alt going down.
  const editable = useMemo(
    () =>
      items
        .filter((item) => canUpdate(item, editableVaults))
        .map((item) => (item instanceof Host ? item : withoutChildren(item))),
    [items, editableVaults],
  );
  const vaultItems = useVaultContextMenuItems({ items: editable, wizardID }, closeMenu);

  const chosen = splitHostsAndGroups(items);
  // Stays undefined for a selection of several, which removes Edit, Copy Link and the cloud entry
  // in one go. With a single group, single is set and host is not.
  const single = items.length === 1 ? items[0] : undefined;
  const host = single instanceof Host ? single : undefined;
  const readChosen = () => readSaved(items);

  // Entries that do not apply are undefined and get filtered out before rendering, while those
  // with a false visible are still handed to the menu. Copy Link is hidden for a host that has a
  // telnet_config but no ssh_config; with both, or with neither, it is shown.
  const menuItems: (MenuItemRecord | undefined)[] = [
    ...connectMenuItems(chosen, { dispatch, closeMenu, newWindow, workspaceTabs, readChosen }),
    single && {
      name: getEditTitle(single, editableVaults, host ? "host" : "group"),
      icon: <PencilIcon />,
      endAdornment: <KeyCaps keys={["E"]} />,
      handler: () => onEdit(single),
    },
    collaborateItem({
      entitiesToShare: { hosts: chosen.hosts, groups: chosen.groups.map(withoutChildren) },
      entryPointForAnalytics: `Context ${host ? "Host" : single ? "Group" : "Multiselect Hosts"}`,
    }),
    ...vaultItems,
    single instanceof Group
      ? pullFromCloudItem(dispatch, single, canUpdate(single, editableVaults))
      : undefined,
    {
      name: "Duplicate",
      icon: <DuplicateIcon />,
      visible: chosen.groups.length === 0 && canUpdate(chosen.hosts, editableVaults),
      // Works on the saved hosts, so edits in the open form end up in the copies. The entry is
      // hidden as soon as the selection has a group, so taking just the hosts loses nothing.
      async handler() {
        dispatch(analytics("duplicateButtonPressed", { entity: "Host", onScreen: "Hosts" }));
        await requestDuplicates(runner, (await readChosen()).hosts);
      },
    },
    host && {
      name: "Copy Link",
      icon: <LinkIcon />,
      visible: host.ssh_config !== null || host.telnet_config === null,
      info: isCopyLinkInfoVisible ? COPY_LINK_INFO : undefined,
      async handler() {
        // The explanation is dismissed by the first use of the entry, before the link is built.
        if (isCopyLinkInfoVisible) dispatch(hideCopyLinkInfo());
        // Can be empty if the read returns no host, and then nothing is copied.
        const [saved] = (await readChosen()).hosts;
        if (saved) await noticingFailure(runner, "The link was not copied", copyLink(saved));
      },
    },
    {
      name: "Remove",
      icon: <TrashIcon />,
      visible: canDelete(items, editableVaults),
      handler: () => void removeHostsAndGroups(runner, chosen),
    },
  ];
  return <EntitiesContextMenu {...menuProps} menuItems={menuItems.filter((item) => item !== undefined)} />;
}

/**
 * The link is awaited before the clipboard is touched, so if building it fails, the clipboard
 * keeps its contents and the rejection reaches the caller's notice.
 */
async function copyLink(host: Host): Promise<void> {
  await windowClipboard.writeText(await loadFromBridge(WINDOWS_MODULE).buildHostSharingLink(host));
}

/**
 * Follows the altKey flag that the events carry, not the Alt key itself, so any listed event
 * corrects a stale value. Setting the same boolean again causes no further update, which keeps the
 * stream of pointer moves cheap.
 */
function useIsAltHeld(): boolean {
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    // Pointer events report a key that was held before the menu opened. The menu stops key events from bubbling.
    for (const type of ["keydown", "keyup", "pointermove", "pointerup"] as const) {
      addEventListener(type, ({ altKey }) => setHeld(altKey), { capture: true, signal: listening.signal });
    }
    // One abort removes all four listeners, since they share the signal.
    return () => listening.abort();
  }, []);
  return isHeld;
}
