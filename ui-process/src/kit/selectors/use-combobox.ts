import { type KeyboardEvent, useEffect, useId } from "react";
import { scrollIntoViewIfNeeded } from "../scroll-into-view.ts";

type Keys = Record<string, (() => unknown) | undefined>;

interface ComboboxInit {
  /** Of the list, where somebody looks for it. */
  id?: string;
  isOpen: boolean;
  /** The number of options. */
  count: number;
  /** The option that Enter chooses; -1 for none. */
  highlighted: number;
  onHighlight: (index: number, by: "key" | "pointer") => void;
  onChoose: (index: number, by: "key" | "pointer") => void;
  /** Escape closes the list, and nothing around the field. */
  onClose: () => void;
  /** What the keys do that the list has no use for now. */
  otherKeys?: Keys;
}

export type Combobox = ReturnType<typeof useCombobox>;

/** A field with a list of options, of which one is highlighted. The focus and all keys stay in the field. */
export function useCombobox({
  id,
  isOpen,
  count,
  highlighted,
  onHighlight,
  onChoose,
  onClose,
  otherKeys,
}: ComboboxInit) {
  const ownId = useId();
  const listId = id ?? ownId;
  const getOptionId = (index: number) => `${listId}-${index}`;
  useEffect(() => {
    const option = isOpen && document.getElementById(getOptionId(highlighted));
    // The option under the pointer is in view already; scrolling would put another one there.
    if (option && !option.matches(":hover")) scrollIntoViewIfNeeded(option, false);
  }, [isOpen, highlighted]);

  const moveTo = (index: number) => () => onHighlight(index, "key");
  const listKeys: Keys = {
    Escape: onClose,
    ...(count > 0 && {
      ArrowDown: moveTo((highlighted + 1) % count),
      ArrowUp: moveTo((highlighted > 0 ? highlighted : count) - 1),
      Enter: highlighted >= 0 ? () => onChoose(highlighted, "key") : undefined,
    }),
  };
  /** Tells whether the key had a use. */
  const press = (key: string): boolean => {
    const act = (isOpen ? listKeys[key] : undefined) ?? otherKeys?.[key];
    act?.();
    return act !== undefined;
  };

  return {
    highlighted,
    press,
    inputProps: {
      role: "combobox",
      autoComplete: "off",
      "aria-autocomplete": "list" as const,
      "aria-expanded": isOpen,
      "aria-controls": isOpen ? listId : undefined,
      "aria-activedescendant": isOpen && highlighted >= 0 && count > 0 ? getOptionId(highlighted) : undefined,
      onKeyDown(event: KeyboardEvent) {
        // With Alt, the arrow keys are shortcuts of the window.
        if (event.nativeEvent.isComposing || event.altKey || !press(event.key)) return;
        event.preventDefault();
        event.stopPropagation();
      },
    },
    listProps: { id: listId, role: "listbox", tabIndex: -1 },
    getOptionProps: (index: number) => ({
      id: getOptionId(index),
      role: "option",
      "aria-selected": index === highlighted,
      // A long list draws only some of its options.
      "aria-posinset": index + 1,
      "aria-setsize": count,
      onMouseMove: () => index !== highlighted && onHighlight(index, "pointer"),
      onClick: () => onChoose(index, "pointer"),
    }),
  };
}
