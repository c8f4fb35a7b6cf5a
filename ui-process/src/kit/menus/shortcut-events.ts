import type { Dispose } from "#shared/dispose.ts";

const listeners = new Set<(event: KeyboardEvent) => void>();

/** The key presses in this window that ran a shortcut. The shortcut binder reports them, and menus close on them. */
export const shortcutEvents = {
  subscribe(listener: (event: KeyboardEvent) => void): Dispose {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
  report(event: KeyboardEvent): void {
    for (const listener of [...listeners]) listener(event);
  },
};
