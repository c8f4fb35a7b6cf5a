/*
 * Opens the settings window with its layout and the workflow that watches its navigation.
 */
import { openWindow } from "../app/window/open-window.tsx";
import { SettingsWindowLayout } from "./settings-window-layout.tsx";
import { watchSettingsNavigation } from "./watch-settings-navigation.ts";

openWindow(() => ({ view: <SettingsWindowLayout />, workflows: { watchSettingsNavigation } }));
