import { type ComponentType, memo, useState } from "react";
import {
  HOSTS_TAB_ID,
  KEYCHAIN_TAB_ID,
  KNOWN_HOSTS_TAB_ID,
  LOGS_TAB_ID,
  PF_TAB_ID,
  SFTP_TAB_ID,
  SNIPPETS_TAB_ID,
} from "#shared/state/navigation.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { HostsScreen } from "../../hosts/hosts-screen.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import {
  BracesIcon,
  FolderIcon,
  ForwardingIcon,
  KeyIcon,
  KnownIcon,
  LogsIcon,
  ServersIcon,
} from "./navigation-icons.tsx";

/** A screen that a window always offers. */
interface Screen {
  path: string;
  title: string;
  icon: Icon;
  Content: ComponentType<ScreenProps>;
}

interface ScreenProps {
  /** False while the screen is kept out of sight. */
  onScreen: boolean;
}

/**
 * The screens of the left panel, in order. Only the first one belongs to the page's own script: every start waits for
 * that.
 */
export const vaultScreens: Screen[] = [
  {
    path: HOSTS_TAB_ID,
    title: "Hosts",
    icon: ServersIcon,
    Content: HostsScreen,
  },
  {
    path: KEYCHAIN_TAB_ID,
    title: "Keychain",
    icon: KeyIcon,
    Content: loadOnFirstUse(async () => (await import("../../keychain/keychain-screen.tsx")).KeychainScreen),
  },
  {
    path: PF_TAB_ID,
    title: "Port Forwarding",
    icon: ForwardingIcon,
    Content: loadOnFirstUse(
      async () => (await import("../../port-forwarding/port-forwardings-screen.tsx")).PortForwardingsScreen,
    ),
  },
  {
    path: SNIPPETS_TAB_ID,
    title: "Snippets",
    icon: BracesIcon,
    Content: loadOnFirstUse(async () => (await import("../../snippets/snippets-screen.tsx")).SnippetsScreen),
  },
  {
    path: KNOWN_HOSTS_TAB_ID,
    title: "Known Hosts",
    icon: KnownIcon,
    Content: loadOnFirstUse(
      async () => (await import("../../known-hosts/known-hosts-screen.tsx")).KnownHostsScreen,
    ),
  },
  {
    path: LOGS_TAB_ID,
    title: "Logs",
    icon: LogsIcon,
    Content: loadOnFirstUse(async () => (await import("../../logs/logs-screen.tsx")).LogsScreen),
  },
];

export const sftpScreen: Screen = {
  path: SFTP_TAB_ID,
  title: "SFTP",
  icon: FolderIcon,
  Content: loadOnFirstUse(
    async () => (await import("../../sftp/two-panel-sftp-screen.tsx")).TwoPanelSftpScreen,
  ),
};

const useStyles = defineStyles()({
  screen: { position: "absolute", inset: 0 },
  // Unlike `display: none`, this keeps sizes and scroll positions, so coming back needs no new layout.
  hidden: { contentVisibility: "hidden" },
});

/** Shows the screen of a path, and keeps those visited before as they were: searched, opened and scrolled. */
export function VisitedScreens({ screens, path }: { screens: Screen[]; path: string }) {
  const [visited, setVisited] = useState<string[]>([]);
  if (!visited.includes(path) && screens.some((screen) => screen.path === path))
    setVisited([...visited, path]);
  return screens
    .filter((screen) => visited.includes(screen.path))
    .map((screen) => <KeptScreen key={screen.path} screen={screen} onScreen={screen.path === path} />);
}

const KeptScreen = memo(function KeptScreen({ screen, onScreen }: ScreenProps & { screen: Screen }) {
  const { classes, cx } = useStyles();
  return (
    <div inert={!onScreen} className={cx(classes.screen, !onScreen && classes.hidden)}>
      <screen.Content onScreen={onScreen} />
    </div>
  );
});
