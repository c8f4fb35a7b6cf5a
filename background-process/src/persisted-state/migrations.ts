import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { DISABLED_TREATMENT } from "#shared/state/experiments.ts";
import { defaultColorScheme, defaultFontFamily, defaultFontSize } from "#shared/terminal/defaults.ts";

// biome-ignore lint/suspicious/noExplicitAny: the stored shape differs between versions of the program
export type StoredRecord = Record<string, any>;

type Migration = (record: StoredRecord) => void;

export const CURRENT_VERSION = 65;

/**
 * Migrates a record in place from its stored version to the current one. A record without a version is the oldest
 * kind. Settings that the oldest versions stored separately are merged in.
 */
export function migrate(record: StoredRecord, storedVersion = -1): StoredRecord {
  for (let version = storedVersion + 1; version <= CURRENT_VERSION; version++) {
    migrations[version]?.(record);
  }
  return record;
}

/** Returns the nested record under this key, creating it if needed. */
function part(record: StoredRecord, key: string): StoredRecord {
  record[key] ??= {};
  return record[key];
}

const defaultUser = () => ({
  username: "",
  team: null,
  account: {
    id: null,
    user_id: null,
    is_email_confirmed: true,
    two_factor_auth: false,
    team: false,
    updated_at: "",
    feature_toggles: null,
    registered_at: "",
    now: "",
    full_name: "",
    company: "",
    address: "",
    country_code: "",
    authorized_features: null,
    has_sso: false,
  },
  team_members: [],
  team_invites: [],
  hasAccessToSharedData: null,
  isTeamDataStale: true,
});

/** Keyed by the version that a step migrates to. Versions without an entry changed nothing. */
const migrations: Record<number, Migration> = {
  2: (record) => {
    const treatments = part(part(record, "experiments"), "treatments");
    const { password_strength, new_connection_flow_desktop } = treatments;
    if (password_strength === undefined || password_strength === "Exp_1_Disabled") {
      treatments.password_strength = DISABLED_TREATMENT;
    }
    if (new_connection_flow_desktop === undefined || new_connection_flow_desktop === "Exp_2_Disabled") {
      treatments.new_connection_flow_desktop = DISABLED_TREATMENT;
    }
  },
  3: (record) => {
    const isDark = LocalStorage.takeDarkMode();
    if (isDark !== null) part(record, "ui").theme = isDark ? "dark" : "light";
  },
  4: (record) => {
    const colorScheme = LocalStorage.takeColorScheme();
    Object.assign(part(record, "globalTerminalSettings"), {
      colorScheme: typeof colorScheme === "string" ? colorScheme.toLowerCase() : defaultColorScheme,
      fontFamily: LocalStorage.takeFontFamily() ?? defaultFontFamily,
      fontSize: LocalStorage.takeFontSize() ?? defaultFontSize,
    });
  },
  5: (record) => delete record.ui?.layout,
  6: (record) => delete record.notifications,
  8: ({ sftp }) => {
    if (sftp) sftp.fileTypeAppAssociations ??= [];
  },
  9: (record) => {
    const ui = part(record, "ui");
    if (ui.activeTab) return;
    ui.activeTab = { id: "", type: "" };
    ui.isTerminalSharingVisible = true;
  },
  10: (record) => {
    const ui = part(record, "ui");
    ui.isSettingsOpened = ui.isSettingsOpened === true;
  },
  11: (record) => {
    part(record, "ui").selectedThemeValue ||= "light";
  },
  12: (record) => delete record.featureActivations,
  15: (record) => delete record.liveTerminals?.tryLiveTerminalsDismissTimestamp,
  16: (record) => delete record.liveTerminals,
  17: (record) => {
    part(record, "ui").isPortForwardingWizardEnabled ??= true;
  },
  18: (record) => {
    record.user = defaultUser();
  },
  19: (record) => {
    part(record, "ui").isQuickConnectHighlighted ??= false;
  },
  20: (record) => {
    part(record, "globalTerminalSettings").autocompleteForPasswords = true;
  },
  21: (record) => {
    const ui = part(record, "ui");
    const steps: number[] = ui.currentWelcomeFlowStepIndex ?? [];
    ui.currentWelcomeFlowStepIndex = steps.filter((step) => step <= 10);
  },
  22: ({ snippetsPanel }) => {
    if (!snippetsPanel) return;
    snippetsPanel.screen = snippetsPanel.interacted === true ? "snippets" : "history";
    snippetsPanel.hintWasShown = LocalStorage.wasDeprecatedSidePanelShortcutHintShown();
  },
  23: (record) => {
    const account = part(part(record, "user"), "account");
    account.team_display_name ??= "";
    account.is_subscribed_to_marketing_emails ??= false;
  },
  26: (record) => {
    const { globalTerminalSettings: settings, controlCenter } = record;
    if (settings) {
      settings.enableShellHistoryImport =
        settings.autocompleteForShellHistory ?? settings.enableShellHistoryImport;
      const isAllOn =
        controlCenter?.autocompleteDisabled === 0 &&
        settings.autocompleteForDirectories === true &&
        settings.autocompleteForPasswords === true;
      settings.autocompleteDisabledUntilTimestamp = isAllOn ? 0 : 1;
      delete settings.autocompleteForShellHistory;
      delete settings.autocompleteForDirectories;
      delete settings.autocompleteForPasswords;
    }
    delete record.controlCenter;
  },
  29: (record) => {
    const user = part(record, "user");
    user.access_objects ??= user.access_objects_list ?? [];
    delete user.access_objects_list;
  },
  31: (record) => delete record.ui?.currentWelcomeFlowStepIndex,
  32: (record) => {
    part(record, "terminalTheme");
  },
  35: (record) => {
    const settings = part(record, "globalTerminalSettings");
    settings.colorSchemeAwaitsSynchronization = settings.colorScheme !== "vellmar dark";
  },
  36: ({ stats }) => {
    if (!stats || stats.sessionTabs) return;
    stats.sessionTabs = {};
    stats.firstInteractionDate = Date.now();
    stats.lastInteractionDate = stats.firstInteractionDate;
  },
  38: (record) => {
    if (record.snippetsPanel) record.sidepanel = { ...record.snippetsPanel, startSharing: false };
    delete record.snippetsPanel;
  },
  39: (record) => {
    part(record, "ui").showLinkedIdentitiesBanner = true;
  },
  40: (record) => {
    record.sidepanel ??= {
      interacted: false,
      hintWasShown: false,
      visible: true,
      windows: [],
      screen: "theme",
      topThreePromoClosed: false,
      startSharing: false,
    };
    delete record.sidepanel.width;
  },
  43: (record) => {
    Object.assign(part(record, "ui"), {
      groupPromo: { variant: "banner" },
      showBannerAboutGroup: true,
      identityPromo: { variant: "banner" },
    });
  },
  49: (record) => delete record.ui?.keyExchangePopups,
  52: (record) => {
    part(record, "globalTerminalSettings").autocompleteVariant = "hydrogen";
  },
  55: (record) => {
    part(record, "sidepanel").windows = {};
  },
  56: (record) => {
    part(record, "ui").isConnectedToRemoteHost = false;
  },
  57: (record) => {
    if (record.snippetsPackagePreview) record.pageSliderFormPreview = record.snippetsPackagePreview;
    delete record.snippetsPackagePreview;
  },
  58: (record) => delete record.sidepanel?.startSharing,
  59: (record) => delete record.ui?.isTerminalSharingVisible,
  62: ({ onboardings }) => {
    if (onboardings) onboardings.teamMemberOnboarding ??= { transitionToTeamStatus: "idle" };
  },
  63: (record) => delete record.globalTerminalSettings?.autocompleteVariant,
  64: (record) => {
    const settings = part(record, "globalTerminalSettings");
    if (settings.terminalEmulationType === "xterm-16color") settings.terminalEmulationType = "xterm-256color";
  },
};
