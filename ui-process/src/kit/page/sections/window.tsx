/*
 * Renders the parts that frame a window: title row, navigation, notices, banners and user rows.
 * Row and NoticeOverTerminal take terminal colours from context, so the section wraps them in a
 * TerminalThemeColorsProvider for each scheme. Row then provides the tab state to the title bar
 * parts beneath it. Data for the samples is fixed at module level, and the callbacks do nothing.
 */
import type { ReactNode } from "react";
import type { SnackNotification } from "#shared/state/snacks.ts";
import { FolderIcon, KeyIcon, ServersIcon } from "../../../app/navigation/navigation-icons.tsx";
import { NavigationPanel } from "../../../app/navigation/navigation-panel.tsx";
import { NoticeSnack } from "../../../app/snacks/notice-snacks.tsx";
import { UndoSnack } from "../../../app/snacks/undo-snack.tsx";
import {
  MainWindowFakeMacSystemButtons,
  SecondaryWindowFakeMacSystemButtons,
} from "../../../app/title-bar/fake-mac-system-buttons.tsx";
import { StaticTab } from "../../../app/title-bar/static-tab.tsx";
import { type SystemActionType, SystemControls } from "../../../app/title-bar/system-buttons.tsx";
import { useAdaptiveSystemTopBarColor } from "../../../app/title-bar/system-top-bar-colors.ts";
import { TerminalTabsProvider } from "../../../app/title-bar/terminal-tabs-context.ts";
import { TitleBar } from "../../../app/title-bar/title-bar.tsx";
import {
  adaptiveTerminalColorsClasses,
  Button,
  CloudErrorIcon,
  CrownIcon,
  cx,
  PromotionBanner,
  TerminalThemeColorsProvider,
  type ThemeColorsState,
  themeColors,
  UserListItem,
  useTerminalThemeColorsContext,
} from "../../index.ts";
import { Examples, longText, type SectionContent, Stage } from "../section.tsx";
import { terminalSchemes } from "../terminal-schemes.ts";

const doNothing = () => {};
// Not the program's own list, whose screens need a program around the page.
const screens = [
  { path: "/hosts", title: "Hosts", icon: ServersIcon },
  { path: "/keychain", title: "Keychain", icon: KeyIcon },
];
/**
 * The satisfies clause checks every name against SystemActionType and keeps the literal types,
 * which a plain string array would lose in map. The callbacks are empty objects, so these buttons
 * are given nothing to call.
 */
const actions = (["context-menu", "minimize", "maximize", "close"] satisfies SystemActionType[]).map(
  (actionType) => ({ actionType, buttonCallbacks: {} }),
);

/** The row at the top of a window that the system gives no frame. */
function Row({ state, children }: { state: ThemeColorsState; children?: ReactNode }) {
  // The "vaultTab" row is mounted without a TerminalThemeColorsProvider in this section, so this
  // line also depends on what the context yields outside one.
  const { terminalColors, isLightBackground } = useTerminalThemeColorsContext();
  // Taking root and light out leaves the classes that are looked up by state. The cast on the
  // lookup lets any state through; one without a class gives undefined, which cx skips.
  const { root, light, ...surfaces } = adaptiveTerminalColorsClasses;
  const isTerminal = state === "terminal";
  // For "terminal" with a light background the row gets the light class and the terminal
  // background variable. For "vaultTab" it gets the dark theme class and --dark-grey-1, whatever
  // isLightBackground says. The empty span with flex 1 pushes the system controls to the right
  // end.
  return (
    <TerminalTabsProvider value={{ themeColorsState: state, animatedConnected: false }}>
      <TitleBar
        className={cx(
          root,
          terminalColors,
          surfaces[state as keyof typeof surfaces],
          isTerminal && isLightBackground && light,
          !isTerminal && "vellmar-dark-theme",
        )}
        style={{
          display: "flex",
          alignItems: "center",
          gap: 5,
          width: 520,
          height: 51,
          padding: "0 10px",
          borderRadius: 10,
          background: isTerminal ? "var(--terminal-background-color)" : "var(--dark-grey-1)",
        }}
      >
        <MainWindowFakeMacSystemButtons />
        <StaticTab icon={FolderIcon} tabId="1" title="Selected" isSelected onClick={doNothing} />
        <StaticTab icon={FolderIcon} tabId="2" title="SFTP" isSelected={false} onClick={doNothing} />
        <span style={{ flex: 1 }} />
        <Controls />
        {children}
      </TitleBar>
    </TerminalTabsProvider>
  );
}

/**
 * A component of its own so that the hook runs below the TerminalTabsProvider that Row renders.
 * Called in Row itself, it would run above that provider and miss the state set there.
 */
const Controls = () => <SystemControls actions={actions} className={useAdaptiveSystemTopBarColor()} />;

/** Over a terminal a notice takes its colours. */
function NoticeOverTerminal() {
  const { terminalColors } = useTerminalThemeColorsContext();
  // The shared snack fields are declared further down the module. Reading them here works because
  // this body first runs at render, after the whole module has been evaluated; at module level the
  // same line would throw.
  const notice: SnackNotification = {
    ...snack,
    variant: "message",
    message: "The file was saved.",
    actions: [{ label: "Show", action: { type: "NOTHING" } }],
  };
  return (
    <div
      className={terminalColors}
      style={{ padding: 20, borderRadius: 10, background: themeColors.backgroundColor }}
    >
      <NoticeSnack snack={notice} colorMode="adaptive" onRemove={doNothing} />
    </div>
  );
}

/**
 * The samples spread this object and so share one id and one creation time, taken when the module
 * loads. The id can't tell them apart.
 */
const snack = { id: "1", createdAt: new Date() };
/**
 * The excluded variants are not accepted in this list; the "process" one is shown through
 * UndoSnack instead. Since the ids are equal, the section uses the position as key, which is sound
 * for a list that never changes order.
 */
const notices: Exclude<SnackNotification, { variant: "process" | "reconnect" }>[] = [
  { ...snack, variant: "message", message: "The host was copied.", type: "success" },
  { ...snack, variant: "message", message: longText, type: "warning" },
  { ...snack, variant: "alert", title: "Can't sync", message: "The service can't be reached." },
  {
    ...snack,
    variant: "fileTypeAssociation",
    association: { type: "log", appPath: "/usr/bin/gedit" },
    actions: [{ label: "Always", action: { type: "NOTHING" } }],
  },
];

export const windowParts: SectionContent = {
  id: "window",
  title: "Parts of a window",
  // Notices appear with the "main" colour mode here and with "adaptive" over each terminal scheme.
  // The navigation's currentPath equals the path of the first screen, so "Hosts" is the current
  // entry. The banner is drawn at 700 and at 340 to show both layouts, and the users come with
  // name and email, with email alone, and with overlong texts on a single line.
  Content: () => (
    <>
      <Examples title="Title row without a frame of the system" top>
        <Row state="vaultTab" />
        {terminalSchemes.map((scheme) => (
          <TerminalThemeColorsProvider key={scheme.name} colorScheme={scheme}>
            <Row state="terminal" />
          </TerminalThemeColorsProvider>
        ))}
        <Stage width={120} height={51}>
          <div className={adaptiveTerminalColorsClasses.root}>
            <SecondaryWindowFakeMacSystemButtons />
          </div>
        </Stage>
      </Examples>
      <Examples title="Main navigation" top>
        <div className="vellmar-dark-theme" style={{ display: "flex", height: 260, background: "#050b19" }}>
          <NavigationPanel label="Vaults" entries={screens} currentPath="/hosts" onSelect={doNothing} />
        </div>
      </Examples>
      <Examples title="Notices" top>
        <UndoSnack
          snack={{ ...snack, variant: "process", message: "Moving 3 hosts to", target: "Production" }}
          onRemove={doNothing}
        />
        {notices.map((notice, position) => (
          <NoticeSnack key={position} snack={notice} colorMode="main" onRemove={doNothing} />
        ))}
        {terminalSchemes.map((scheme) => (
          <TerminalThemeColorsProvider key={scheme.name} colorScheme={scheme}>
            <NoticeOverTerminal />
          </TerminalThemeColorsProvider>
        ))}
      </Examples>
      <Examples title="Banners, wide and narrow" top>
        {[700, 340].map((width) => (
          <div key={width} style={{ width }}>
            <PromotionBanner
              icon={<CloudErrorIcon />}
              title="Back up your data"
              description="Sign in to have your hosts on every device."
              buttonProps={{ text: "Sign in", onClick: doNothing }}
            />
          </div>
        ))}
      </Examples>
      <Examples title="People" top>
        <ul style={{ width: 400 }}>
          <UserListItem
            user={{ full_name: "Ada Lovelace", email: "ada@example.com", user_id: 1 }}
            inlineIcons={<CrownIcon />}
            endAdornment={<Button size="small">Remove</Button>}
          />
          <UserListItem user={{ email: "grace.hopper@example.com", user_id: 2 }} />
          <UserListItem disabled singleLine user={{ full_name: longText, email: longText }} />
        </ul>
      </Examples>
    </>
  ),
};
