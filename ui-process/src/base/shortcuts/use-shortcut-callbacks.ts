import { useEffect, useRef } from "react";
import type { ShortcutCallbackName } from "#shared/shortcuts/available-actions.ts";
import { shortcutsBinder } from "./shortcuts-binder.ts";

type CallbackName = ShortcutCallbackName | "switchToTab";
type Callbacks = Partial<Record<CallbackName, (...args: never[]) => unknown>>;

/** Offers callbacks to the window's shortcuts, by callback name. A shortcut whose callback is left out does nothing. */
export function useShortcutCallbacks(callbacks: Callbacks): void {
  const latest = useRef(callbacks);
  latest.current = callbacks;
  const names = (Object.keys(callbacks) as CallbackName[]).filter((name) => callbacks[name]);
  useEffect(() => {
    for (const name of names)
      shortcutsBinder.callbackMap.set(name, (...args) => latest.current[name]?.(...args));
    return () => {
      for (const name of names) shortcutsBinder.callbackMap.delete(name);
    };
  }, [names.join()]);
}
