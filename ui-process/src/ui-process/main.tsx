import { watchAppNavigation } from "../navigation/watch-app-navigation.ts";
import { openWindow } from "../window/open-window.tsx";
import { PrimaryWindow } from "../window/primary-window.tsx";

openWindow(<PrimaryWindow />, watchAppNavigation);
