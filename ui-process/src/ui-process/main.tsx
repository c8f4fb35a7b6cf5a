import { watchAppNavigation } from "../navigation/watch-app-navigation.ts";
import { MenuButton } from "../title-bar/menu-button.tsx";
import { openWindow } from "../window/open-window.tsx";

openWindow(
  <main style={{ height: "100%", background: "var(--entity-grid-background)" }}>
    <MenuButton />
  </main>,
  watchAppNavigation,
);
