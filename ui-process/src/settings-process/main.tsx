import { watchSettingsNavigation } from "../navigation/watch-settings-navigation.ts";
import { openWindow } from "../window/open-window.tsx";
import { SettingsWindow } from "../window/settings-window.tsx";

openWindow(() => ({ view: <SettingsWindow />, workflows: { watchSettingsNavigation } }));
