import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";

// The views that other features place. The first screen shows none of them.

export const MultiplayerTabWidget = loadOnFirstUse(
  async () => (await import("./widget/multiplayer-tab-widget.tsx")).MultiplayerTabWidget,
);
export const MultiplayerTerminalOverlay = loadOnFirstUse(
  async () => (await import("./overlay/multiplayer-terminal-overlay.tsx")).MultiplayerTerminalOverlay,
);
export const MultiplayerPreview = loadOnFirstUse(
  async () => (await import("./live/multiplayer-preview.tsx")).MultiplayerPreview,
);
