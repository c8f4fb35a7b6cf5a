import { watchSettingsNavigation } from "../app/navigation/watch-settings-navigation.ts";
import { openWindow } from "../app/window/open-window.tsx";
import { SettingsWindow } from "../app/window/settings-window.tsx";

openWindow(() => ({ view: <SettingsWindow />, workflows: { watchSettingsNavigation } }));
