import { type ComponentProps, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { getKeyString, getSpecialKeysSeq } from "#shared/shortcuts/keys.ts";
import { shortcutsBinder } from "../../base/shortcuts/shortcuts-binder.ts";
import { bindCurrentScheme } from "../../base/shortcuts/watch-shortcuts.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";

const REVERT_AFTER_RELEASE_MS = 150;

const isModifier = (code: string) => /^(Shift|Control|Alt|Meta|ContextMenu)/.test(code);

interface CaptureOptions {
  shortcut: string | null;
  modifiersOnly: boolean;
  onSubmit(shortcut: string | null): void;
  /** Moves the focus out of the input, which submits. */
  leave(): void;
}

/** Reads a key combination from an input. Meanwhile neither the program nor the browser acts on any key. */
export function useKeyCapture({ shortcut, modifiersOnly, onSubmit, leave }: CaptureOptions) {
  const runner = useWorkflows();
  const [captured, setCaptured] = useState(shortcut);
  /** The latest value that can be a shortcut: for an action, modifiers alone cannot. */
  const complete = useRef(shortcut);
  const revert = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    shortcutsBinder.bind(undefined);
    return () => {
      clearTimeout(revert.current);
      runner.run(bindCurrentScheme);
    };
  }, []);

  const take = (keys: string | null) => {
    complete.current = keys;
    setCaptured(keys);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    clearTimeout(revert.current);
    const held = getSpecialKeysSeq(event);
    if (held.length > 0) {
      if (modifiersOnly) take(held.join("+"));
      else if (isModifier(event.code)) setCaptured(held.join("+"));
      else take([...held, getKeyString(event)].join("+"));
      return;
    }
    if (event.key === "Backspace") take(null);
    if (event.key === "Escape") take(shortcut);
    if (event.key === "Escape" || event.key === "Enter") leave();
  };
  const inputProps: ComponentProps<"input"> = {
    autoFocus: true,
    onKeyDown,
    onKeyUp() {
      clearTimeout(revert.current);
      revert.current = setTimeout(() => setCaptured(complete.current), REVERT_AFTER_RELEASE_MS);
    },
    // Switching to another window is no answer, and it may be what the pressed keys have done.
    onBlur: ({ target }) => document.activeElement !== target && onSubmit(complete.current),
  };
  return { captured, inputProps };
}
