import { useEffect, useEffectEvent, useRef } from "react";
import { useDispatch } from "react-redux";
import { defineStyles } from "../../kit/define-styles.ts";
import { shortcutEvents } from "../../kit/menus/shortcut-events.ts";
import { bareInput } from "../../kit/shared-rules.ts";
import { holdsKeyboard } from "../../terminal/keyboard-holder.ts";
import { focusActiveTerminal } from "../tab-actions.ts";

const useStyles = defineStyles()({
  editor: {
    ...bareInput,
    width: "100%",
    borderBottom: "1px solid currentcolor",
    font: "inherit",
  },
});

/** A press in the editor places the caret: it must neither select nor drag the tab. */
const keepInside = (event: { stopPropagation(): void }) => event.stopPropagation();

/** Edits a title in place. `onDone` is called once: with the old title after Escape or for a blank text. */
export function TitleEditor({ title, onDone }: { title: string; onDone: (title: string) => void }) {
  const dispatch = useDispatch();
  const input = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  const finish = (text: string) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(text.trim() || title);
  };
  const takeText = useEffectEvent(() => finish(input.current?.value ?? ""));

  useEffect(() => {
    const editor = input.current!;
    const formerFocus = document.activeElement as HTMLElement | null;
    editor.focus();
    editor.select();
    // Tabs and their buttons never take the focus, so a press on one leaves the editor without a blur.
    const leaveByPress = ({ target }: PointerEvent) => target !== editor && takeText();
    addEventListener("pointerdown", leaveByPress, { capture: true });
    const stopListening = shortcutEvents.subscribe(() => takeText());
    return () => {
      removeEventListener("pointerdown", leaveByPress, { capture: true });
      stopListening();
      if (document.activeElement !== document.body) return;
      formerFocus?.focus();
      dispatch(focusActiveTerminal());
    };
  }, [dispatch]);

  return (
    <input
      ref={input}
      {...holdsKeyboard}
      aria-label="Title"
      className={useStyles().classes.editor}
      defaultValue={title}
      spellCheck={false}
      onPointerDown={keepInside}
      onMouseDown={keepInside}
      onClick={keepInside}
      onContextMenu={keepInside}
      onBlur={({ target }) => finish(target.value)}
      onKeyDown={({ key, nativeEvent, currentTarget }) => {
        if (nativeEvent.isComposing) return;
        if (key === "Enter") finish(currentTarget.value);
        if (key === "Escape") finish(title);
      }}
    />
  );
}
