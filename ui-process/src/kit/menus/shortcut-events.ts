import { Subject } from "#shared/event-stream.ts";

/** The key presses in this window that ran a shortcut. The shortcut binder reports them, and menus close on them. */
export const shortcutEvents = new Subject<KeyboardEvent>();
