import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

/** How often a scheme was chosen. Some are too new to say, and the default one is not counted. */
export type ThemeUsage = number | "new" | null;

const themeUsages: Record<string, ThemeUsage> = {
  "kanagawa wave": 18227,
  "kanagawa dragon": 2203,
  "kanagawa lotus": 7942,
  "hacker blue": 5607,
  "hacker green": 6396,
  "hacker red": 12023,
  "1984 dark": 13892,
  "1984 light": 10716,
  "atom one dark": 1418,
  "atom one light": 13038,
  aubergine: 3116,
  aura: 3931,
  "ayu dark": 4389,
  "ayu light": 14034,
  basic: 3395,
  "catppuccin latte": 3611,
  "catppuccin mocha": 5865,
  cobalt2: 7620,
  "cyberpunk scarlet": 8283,
  cyberpunk: 5408,
  "dia de muertos": 5867,
  diwali: 1286,
  dracula: 17825,
  "everforest dark": 7250,
  "everforest light": 8926,
  grass: 5603,
  "gruvbox dark": 9228,
  "gruvbox light": 2596,
  halloween: 9992,
  homebrew: 24537,
  "light owl": 2364,
  "man page": 13760,
  manhattan: 8468,
  "material dark": 8992,
  "material light": 13213,
  monokai: 26157,
  movember: 8716,
  "night owl": 27786,
  "nord dark": 4802,
  "nord light": 11943,
  novel: 6759,
  ocean: 7998,
  "octocat dark": 11637,
  "octocat light": 6445,
  "peach fresh": 3742,
  "plastic world": 248,
  pro: 31611,
  "red sands": 4820,
  "romania day": 4878,
  "romania night": 9390,
  "rosé pine dawn": 1519,
  "rosé pine moon": 1670,
  "rosé pine": 796,
  "silver aerogel": 11793,
  "solarized dark": 13740,
  "solarized light": 8281,
  "vellmar dark": null,
  "vellmar light": 34561,
  "tokyo day": 12358,
  "tokyo night": 2834,
  "winter day": 3539,
  "winter night": 5538,
  "flexoki dark": "new",
  "flexoki light": "new",
};

export const increaseThemeUsageNumber = createAction<string>("terminalTheme/INCREASE_THEME_USAGE_NUMBER");

export const terminalTheme = createReducer({ themeUsages }, (builder) =>
  builder.addCase(increaseThemeUsageNumber, (state, { payload: name }) => {
    const usage = state.themeUsages[name];
    if (typeof usage === "number") state.themeUsages[name] = usage + 1;
  }),
);

export const themeUsagesSelector = (state: RootState) => state.terminalTheme.themeUsages;
