import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { defaultColorScheme, defaultFontFamily, defaultFontSize } from "../terminal/defaults.ts";
import type { RootState } from "./root-reducer.ts";

/** The defaults for every terminal that has no setting of its own. */
interface TerminalSettings {
  colorScheme: string;
  /** The colour scheme has not been synced to the user's other devices yet. */
  colorSchemeAwaitsSynchronization: boolean;
  fontFamily: string;
  fontSize: number;
  terminalEmulationType: string;
  /** In rows. */
  scrollbackSize: number;
  /** 0 while autocomplete is on, 1 while it is off, else the time at which it comes back. */
  autocompleteDisabledUntilTimestamp: number;
  autoreconnect: boolean;
  bellSound: boolean;
  brightenBoldText: boolean;
  detectOS: boolean;
  enableShellHistoryImport: boolean;
  keywordsHighlighting: boolean;
  optionIsMeta: boolean;
  /** Offers post-quantum key exchange. */
  pqcKexEnabled: boolean;
  rightClickToPaste: boolean;
}

export const AUTOCOMPLETE_ACTIVATION_STATE = { ENABLED: 0, DISABLED: 1 } as const;

export const maxScrollbackSize = 50_000;

const initialState: TerminalSettings = {
  colorScheme: defaultColorScheme,
  colorSchemeAwaitsSynchronization: false,
  fontFamily: defaultFontFamily,
  fontSize: defaultFontSize,
  terminalEmulationType: "xterm-256color",
  scrollbackSize: 10_000,
  autocompleteDisabledUntilTimestamp: AUTOCOMPLETE_ACTIVATION_STATE.ENABLED,
  autoreconnect: true,
  bellSound: false,
  brightenBoldText: true,
  detectOS: true,
  enableShellHistoryImport: false,
  keywordsHighlighting: true,
  optionIsMeta: false,
  pqcKexEnabled: true,
  rightClickToPaste: false,
};

export const changeColorScheme = createAction<string>("CHANGE_COLOR_SCHEME");
/** What the user has chosen on another device. */
export const receiveColorScheme = createAction<string>("RECEIVE_COLOR_SCHEME");
export const changeFontFamily = createAction<string>("CHANGE_FONT_FAMILY");
export const changeFontSize = createAction<number>("CHANGE_FONT_SIZE");
export const changeTerminalEmulationType = createAction<string>("CHANGE_TERMINAL_EMULATION_TYPE");
export const setScrollbackSize = createAction<number>("SET_SCROLLBACK_SIZE");
export const setAutocompleteDisabledUntilTimestamp = createAction<number>(
  "SET_AUTOCOMPLETE_DISABLED_UNTIL_TIMESTAMP",
);
export const enableAutoreconnect = createAction("ENABLE_AUTORECONNECT");
export const disableAutoreconnect = createAction("DISABLE_AUTORECONNECT");
export const enableBellSound = createAction("ENABLE_BELL_SOUND");
export const disableBellSound = createAction("DISABLE_BELL_SOUND");
export const enableBrightenBoldText = createAction("ENABLE_BRIGHTEN_BOLD_TEXT");
export const disableBrightenBoldText = createAction("DISABLE_BRIGHTEN_BOLD_TEXT");
export const enableDetectOS = createAction("ENABLE_DETECT_OS");
export const disableDetectOS = createAction("DISABLE_DETECT_OS");
export const enableOptionIsMeta = createAction("ENABLE_OPTION_IS_META");
export const disableOptionIsMeta = createAction("DISABLE_OPTION_IS_META");
export const enableRightClickToPaste = createAction("ENABLE_RIGHT_CLICK_TO_PASTE");
export const disableRightClickToPaste = createAction("DISABLE_RIGHT_CLICK_TO_PASTE");
export const setShellHistoryImportEnabled = createAction<boolean>("SET_SHELL_HISTORY_IMPORT_ENABLED");
export const changeKeywordsHighlighting = createAction<boolean>("CHANGE_KEYWORDS_HIGHLIGHTING");
export const changePQCKexEnabled = createAction<boolean>("CHANGE_PQC_KEX_ENABLED");

const set =
  <Name extends keyof TerminalSettings>(name: Name) =>
  (state: TerminalSettings, { payload }: { payload: TerminalSettings[Name] }) => {
    state[name] = payload;
  };

type Switch = { [Name in keyof TerminalSettings]: TerminalSettings[Name] extends boolean ? Name : never };

const turn = (name: Switch[keyof Switch], isOn: boolean) => (state: TerminalSettings) => {
  state[name] = isOn;
};

export const globalTerminalSettings = createReducer(initialState, (builder) =>
  builder
    .addCase(changeColorScheme, (state, { payload }) => {
      state.colorScheme = payload;
      state.colorSchemeAwaitsSynchronization = true;
    })
    .addCase(receiveColorScheme, (state, { payload }) => {
      state.colorScheme = payload;
      state.colorSchemeAwaitsSynchronization = false;
    })
    .addCase(changeFontFamily, set("fontFamily"))
    .addCase(changeFontSize, set("fontSize"))
    .addCase(changeTerminalEmulationType, set("terminalEmulationType"))
    .addCase(setScrollbackSize, set("scrollbackSize"))
    .addCase(setAutocompleteDisabledUntilTimestamp, set("autocompleteDisabledUntilTimestamp"))
    .addCase(enableAutoreconnect, turn("autoreconnect", true))
    .addCase(disableAutoreconnect, turn("autoreconnect", false))
    .addCase(enableBellSound, turn("bellSound", true))
    .addCase(disableBellSound, turn("bellSound", false))
    .addCase(enableBrightenBoldText, turn("brightenBoldText", true))
    .addCase(disableBrightenBoldText, turn("brightenBoldText", false))
    .addCase(enableDetectOS, turn("detectOS", true))
    .addCase(disableDetectOS, turn("detectOS", false))
    .addCase(enableOptionIsMeta, turn("optionIsMeta", true))
    .addCase(disableOptionIsMeta, turn("optionIsMeta", false))
    .addCase(enableRightClickToPaste, turn("rightClickToPaste", true))
    .addCase(disableRightClickToPaste, turn("rightClickToPaste", false))
    .addCase(setShellHistoryImportEnabled, set("enableShellHistoryImport"))
    .addCase(changeKeywordsHighlighting, set("keywordsHighlighting"))
    .addCase(changePQCKexEnabled, set("pqcKexEnabled")),
);

const read =
  <Name extends keyof TerminalSettings>(name: Name) =>
  (state: RootState): TerminalSettings[Name] =>
    state.globalTerminalSettings[name];

export const globalColorSchemeName = read("colorScheme");
export const fontFamilySelector = read("fontFamily");
export const fontSizeSelector = read("fontSize");
export const terminalEmulationTypeSelector = read("terminalEmulationType");
export const scrollbackSizeSelector = read("scrollbackSize");
export const selectAutocompleteDisabledUntilTimestamp = read("autocompleteDisabledUntilTimestamp");
export const autoreconnectSelector = read("autoreconnect");
export const bellSoundSelector = read("bellSound");
export const brightenBoldTextSelector = read("brightenBoldText");
export const detectOSSelector = read("detectOS");
export const selectShellHistoryImportEnabled = read("enableShellHistoryImport");
export const keywordsHighlightingSelector = read("keywordsHighlighting");
export const optionIsMetaSelector = read("optionIsMeta");
export const pqcKexEnabledSelector = read("pqcKexEnabled");
export const rightClickToPasteSelector = read("rightClickToPaste");
