import { watchSettingsNavigation } from "../navigation/watch-settings-navigation.ts";
import { openWindow } from "../window/open-window.tsx";

openWindow(<main>Settings</main>, watchSettingsNavigation);
