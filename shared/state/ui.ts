import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

type Theme = "light" | "dark";
export type ThemeChoice = Theme | "auto";
type PromoVariant = "banner" | "icon";

interface UiState {
  /** What the windows show. */
  theme: Theme;
  /** What the user chose; "auto" follows the operating system. */
  selectedThemeValue: ThemeChoice;
  isSettingsOpened: boolean;
  isPortForwardingWizardEnabled: boolean;
  isQuickConnectHighlighted: boolean;
  isConnectedToRemoteHost: boolean;
  activeTab: { id: string; type: string };
  showLinkedIdentitiesBanner: boolean;
  showBannerAboutGroup: boolean;
  /** Until then, the button that switches broadcast on says what it is. */
  wasBroadcastUsed?: boolean;
  /** Until then, "Copy Link" says what the link is for. */
  wasHostLinkCopied?: boolean;
  /** Until then, the form of a new snippet says that a script can be generated. */
  wasShellAssistHintHidden?: boolean;
  groupPromo: { variant: PromoVariant };
  identityPromo: { variant: PromoVariant };
}

export const changeTheme = createAction<{ theme: Theme; selectedThemeValue?: ThemeChoice }>("CHANGE_THEME");
export const setSettingsOpenState = createAction<boolean>("SET_SETTINGS_OPEN_STATE");
export const setPortForwardingWizardEnabled = createAction<boolean>("SET_PORT_FORWARDING_WIZARD_ENABLED");
export const closeShowLinkedIdentitiesBanner = createAction("CLOSE_SHOW_LINKED_IDENTITIES_BANNER");
export const closeBannerAboutGroup = createAction("CLOSE_BANNER_ABOUT_GROUP");
export const hideBroadcastPrompt = createAction("HIDE_BROADCAST_PROMPT");
export const hideCopyLinkInfo = createAction("HIDE_COPY_LINK_INFO");
export const hideShellAssistHint = createAction("HIDE_SHELL_ASSIST_HINT");
export const transformGroupBannerToIcon = createAction("TRANSFORM_GROUP_BANNER_TO_ICON");
export const transformIdentityBannerToIcon = createAction("TRANSFORM_IDENTITY_BANNER_TO_ICON");

const initialState: UiState = {
  theme: "light",
  selectedThemeValue: "light",
  isSettingsOpened: false,
  isPortForwardingWizardEnabled: true,
  isQuickConnectHighlighted: false,
  isConnectedToRemoteHost: false,
  activeTab: { id: "", type: "" },
  showLinkedIdentitiesBanner: true,
  showBannerAboutGroup: true,
  groupPromo: { variant: "banner" },
  identityPromo: { variant: "banner" },
};

export const ui = createReducer(initialState, (builder) =>
  builder
    .addCase(changeTheme, (state, { payload: { theme, selectedThemeValue = theme } }) => ({
      ...state,
      theme,
      selectedThemeValue,
    }))
    .addCase(setSettingsOpenState, (state, { payload }) => {
      state.isSettingsOpened = payload;
    })
    .addCase(setPortForwardingWizardEnabled, (state, { payload }) => {
      state.isPortForwardingWizardEnabled = payload;
    })
    .addCase(closeShowLinkedIdentitiesBanner, (state) => {
      state.showLinkedIdentitiesBanner = false;
    })
    .addCase(closeBannerAboutGroup, (state) => {
      state.showBannerAboutGroup = false;
    })
    .addCase(hideBroadcastPrompt, (state) => {
      state.wasBroadcastUsed = true;
    })
    .addCase(hideCopyLinkInfo, (state) => {
      state.wasHostLinkCopied = true;
    })
    .addCase(hideShellAssistHint, (state) => {
      state.wasShellAssistHintHidden = true;
    })
    .addCase(transformGroupBannerToIcon, (state) => {
      state.groupPromo.variant = "icon";
    })
    .addCase(transformIdentityBannerToIcon, (state) => {
      state.identityPromo.variant = "icon";
    }),
);

export const isDarkModeSelector = (state: RootState) => state.ui.theme === "dark";
export const currentThemeValueSelector = (state: RootState) => state.ui.selectedThemeValue;
export const isSettingsOpenedSelector = (state: RootState) => state.ui.isSettingsOpened;
export const isPortForwardingWizardEnabledSelector = (state: RootState) =>
  state.ui.isPortForwardingWizardEnabled;
export const showLinkedIdentitiesBannerSelector = (state: RootState) => state.ui.showLinkedIdentitiesBanner;
export const showBannerAboutGroupSelector = (state: RootState) => state.ui.showBannerAboutGroup;
export const groupPromoSelector = (state: RootState) => state.ui.groupPromo;
export const identityPromoSelector = (state: RootState) => state.ui.identityPromo;
export const shouldShowBroadcastPromptSelector = (state: RootState) => !state.ui.wasBroadcastUsed;
export const isCopyLinkInfoVisibleSelector = (state: RootState) => !state.ui.wasHostLinkCopied;
export const showShellAssistHintSelector = (state: RootState) => !state.ui.wasShellAssistHintHidden;
