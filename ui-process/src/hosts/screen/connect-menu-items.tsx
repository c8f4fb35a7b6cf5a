/*
 * Builds menu entries from the chosen records, but connects to what readChosen returns when an
 * entry is picked, so edits in an open form are included. The records given at the start decide
 * only which entries are shown or disabled, and the counts for analytics. Most entries go through
 * one inner function that settles the window, resolves groups to hosts and dispatches the
 * connection. SFTP and a new workspace read the chosen hosts themselves.
 */
import type { Dispatch } from "@reduxjs/toolkit";
import { analytics } from "#shared/actions/analytics.ts";
import type { ConnectionProtocol } from "#shared/connecting/connection.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { openTab } from "#shared/state/navigation.ts";
import { openHostInSftp } from "#shared/state/sftp.ts";
import { KeyCaps, TitleWithKeys } from "../../base/shortcuts/key-caps.tsx";
import { type MenuItemRecord, NewWindowIcon, PlusIcon, Typography } from "../../kit/index.ts";
import { type ConnectOptions, connectInNewWorkspace, connectToHosts } from "../connect-to-hosts.ts";
import { ConnectIcon } from "../forms/form-icons.ts";
import { type HostsAndGroups, uniqueHosts } from "../hosts-and-groups.ts";
import { QuickConnectIcon, WorkspaceIcon } from "./hosts-icons.ts";

interface ConnectMenuContext {
  dispatch: Dispatch;
  closeMenu(): void;
  /** Alt is held: the entries connect in a new window. */
  newWindow: boolean;
  workspaceTabs: readonly { id: string; title: string }[];
  /** Saves the open form, and gives the chosen records as they are stored then. */
  readChosen(): Promise<HostsAndGroups>;
}

/**
 * Serves as a filter as well: a protocol with no name here gets an invisible entry.
 */
const protocolNames: Partial<Record<ConnectionProtocol, string>> = {
  ssh: "SSH",
  mosh: "Mosh",
  telnet: "Telnet",
  serial: "Serial",
};

/**
 * Only a single host can narrow the protocols by its own actions. A group or a mixed selection
 * gets the fixed three, since its hosts may differ.
 */
function protocolsOf({ groups, hosts }: HostsAndGroups): ConnectionProtocol[] {
  const [host] = hosts;
  if (!host || hosts.length + groups.length > 1) return ["ssh", "telnet", "mosh"];
  // A host without any actions would otherwise leave the sub-menu with no protocol.
  return host.actions.length > 0 ? host.actions : ["ssh", "mosh", "telnet"];
}

/** The entries with which the menus of a host, a group and a selection begin. */
export function connectMenuItems(chosen: HostsAndGroups, context: ConnectMenuContext): MenuItemRecord[] {
  const { dispatch, closeMenu, newWindow, workspaceTabs, readChosen } = context;
  const { groups, hosts } = chosen;
  const isSingle = groups.length + hosts.length === 1;
  // For a single host groups[0] is undefined, and undefined === 0 is false, so its entries stay
  // enabled.
  const isEmptyGroup = isSingle && groups[0]?.children_hosts.length === 0;
  const suffix = newWindow ? " in a new window" : "";

  const connect = async (entry: "Quick Connect" | "Connect", options: Partial<ConnectOptions> = {}) => {
    // An explicit false must win over a held Alt, which is why this is ?? and not ||. The
    // workspace entries rely on it.
    const inNewWindow = options.newWindow ?? newWindow;
    // Gives "Connect In a New Window Context Menu" or "Connect In Context Menu".
    const connectionOrigin = `${entry} In ${inNewWindow ? "a New Window " : ""}Context Menu`;
    // A host may be chosen both by itself and through its group. With a and b in a group, choosing
    // the group, b and c connects to a, b and c once each.
    const connected = uniqueHosts(await readChosen());
    // The settled newWindow comes after the options, so that it replaces theirs.
    dispatch(connectToHosts(connected, { connectionOrigin, ...options, newWindow: inNewWindow }));
    // One host is not a multiple connection, but one group is counted as such, with numberOfGroups
    // 1 and numberOfHosts 0.
    if (isSingle && groups.length === 0) return;
    const counts = { numberOfGroups: groups.length, numberOfHosts: hosts.length };
    dispatch(analytics("multipleEntitiesConnected", counts));
  };

  // The keys keep an open sub-menu open while Alt changes the names.
  return [
    {
      key: "quick-connect",
      name: `Quick Connect${suffix}`,
      icon: <QuickConnectIcon />,
      disabled: isEmptyGroup,
      endAdornment: isSingle && groups.length === 0 && !newWindow && <KeyCaps keys={["Enter"]} />,
      handler: () => connect("Quick Connect"),
    },
    {
      key: "connect",
      name: `Connect${suffix}`,
      icon: <ConnectIcon />,
      disabled: isEmptyGroup,
      items: [
        ...protocolsOf(chosen).map((protocol) => ({
          name: `with ${protocolNames[protocol]}`,
          visible: protocol in protocolNames,
          // The protocol entries leave newWindow unset and so follow the Alt key.
          handler: () => connect("Connect", { protocol }),
        })),
        {
          name: "with SFTP",
          visible: isSingle && groups.length === 0,
          disabled: newWindow,
          async handler() {
            const [host] = (await readChosen()).hosts;
            // The choice is read again after the save, so a host may be absent from the result.
            if (host) dispatch(openHostInSftp(host.local_id!));
          },
        },
        ...(newWindow ? [] : [newWindowFooter(() => connect("Connect", { newWindow: true }), closeMenu)]),
      ],
    },
    {
      name: "Add to Workspace",
      icon: <WorkspaceIcon />,
      visible: groups.length === 0,
      maxHeight: 330,
      items: [
        {
          name: "New Workspace",
          icon: <PlusIcon />,
          async handler() {
            // No groups need to be resolved here, because the whole entry is hidden when one is
            // chosen.
            dispatch(connectInNewWorkspace((await readChosen()).hosts, "Connect In Context Menu"));
          },
        },
        ...workspaceTabs.map(({ id, title }) => ({
          key: id,
          name: title,
          icon: <WorkspaceIcon />,
          async handler() {
            // Must finish before the tab is opened, as the connection is dispatched only after the
            // form has been saved. The false keeps the hosts in this window, where the workspace
            // is.
            await connect("Connect", { workspaceTabId: id, newWindow: false });
            dispatch(openTab(id));
          },
        })),
      ],
    },
  ];
}

/**
 * The mouse's way to what holding Alt does. It is left out while Alt is held, since the entries
 * then open a new window already.
 */
const newWindowFooter = (connect: () => void, closeMenu: () => void): MenuItemRecord => ({
  type: "footer",
  name: "in a new window",
  icon: <NewWindowIcon />,
  endAdornment: (
    <Typography component="span" color="secondary">
      <TitleWithKeys title="Hold" keys={[getEnvironment().platform === "mac" ? "⌥" : "Alt"]} />
    </Typography>
  ),
  // The menu is closed by hand before connecting.
  handler() {
    closeMenu();
    connect();
  },
});
