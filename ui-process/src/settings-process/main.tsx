import { openWindow } from "../window/open-window.tsx";

openWindow(<main>Settings</main>);
