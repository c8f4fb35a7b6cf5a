import { type ComponentType, lazy, memo, type ReactNode, Suspense, useState } from "react";
import {
  HOSTS_TAB_ID,
  KEYCHAIN_TAB_ID,
  KNOWN_HOSTS_TAB_ID,
  LOGS_TAB_ID,
  PF_TAB_ID,
  SFTP_TAB_ID,
  SNIPPETS_TAB_ID,
} from "#shared/state/navigation.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { EmptyScreenCard, EmptyScreenIcon, EmptyScreenWrapper } from "../../kit/layout/empty-screens.tsx";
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
export interface Screen {
  path: string;
  title: string;
  icon: Icon;
  /** The screen's content; an empty page if it has none yet. */
  Content: ComponentType<ScreenProps>;
}

export interface ScreenProps {
  /** False while the screen is kept out of sight. */
  onScreen: boolean;
}

interface ScreenDescription extends Omit<Screen, "Content"> {
  /** Loads the screen when it is first opened. */
  load?: () => Promise<ComponentType<ScreenProps>>;
}

const describe = ({ path, title, icon, load }: ScreenDescription): Screen => {
  const Content = load
    ? lazy(async () => ({ default: await load() }))
    : () => <EmptyScreen title={title} icon={icon} />;
  return { path, title, icon, Content };
};

/** The screens of the left panel, in order. A new screen is added here with its `load`. */
export const vaultScreens = [
  {
    path: HOSTS_TAB_ID,
    title: "Hosts",
    icon: ServersIcon,
    load: async () => (await import("../../hosts/hosts-screen.tsx")).HostsScreen,
  },
  {
    path: KEYCHAIN_TAB_ID,
    title: "Keychain",
    icon: KeyIcon,
    load: async () => (await import("../../keychain/keychain-screen.tsx")).KeychainScreen,
  },
  {
    path: PF_TAB_ID,
    title: "Port Forwarding",
    icon: ForwardingIcon,
    load: async () =>
      (await import("../../port-forwarding/port-forwardings-screen.tsx")).PortForwardingsScreen,
  },
  {
    path: SNIPPETS_TAB_ID,
    title: "Snippets",
    icon: BracesIcon,
    load: async () => (await import("../../snippets/snippets-screen.tsx")).SnippetsScreen,
  },
  {
    path: KNOWN_HOSTS_TAB_ID,
    title: "Known Hosts",
    icon: KnownIcon,
    load: async () => (await import("../../known-hosts/known-hosts-screen.tsx")).KnownHostsScreen,
  },
  {
    path: LOGS_TAB_ID,
    title: "Logs",
    icon: LogsIcon,
    load: async () => (await import("../../logs/logs-screen.tsx")).LogsScreen,
  },
].map(describe);

export const sftpScreen = describe({
  path: SFTP_TAB_ID,
  title: "SFTP",
  icon: FolderIcon,
  load: async () => (await import("../../sftp/two-panel-sftp-screen.tsx")).TwoPanelSftpScreen,
});

function EmptyScreen({ title, icon: ScreenIcon }: Pick<Screen, "title" | "icon">): ReactNode {
  return (
    <EmptyScreenWrapper>
      <EmptyScreenCard
        icon={
          <EmptyScreenIcon>
            <ScreenIcon />
          </EmptyScreenIcon>
        }
        title={title}
        text="There is nothing here yet."
      />
    </EmptyScreenWrapper>
  );
}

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
      <Suspense>
        <screen.Content onScreen={onScreen} />
      </Suspense>
    </div>
  );
});
