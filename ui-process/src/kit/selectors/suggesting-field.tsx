import { useEffect, useRef, useState } from "react";
import { FormInputField, type InputFieldProps } from "../forms/input-field.tsx";
import { Option, OptionList } from "./option-list.tsx";
import { useCombobox } from "./use-combobox.ts";

interface SuggestingFieldProps extends InputFieldProps {
  suggestions: readonly string[];
  onPick: (suggestion: string) => void;
  /** What the list says of a suggestion. */
  describe?: (suggestion: string) => string;
  /** Where the list would cover what stands below the field. */
  opensAbove?: boolean;
}

/** A text field with a list of usual values, which what is typed narrows. It takes any other text, too. */
export function SuggestingField({
  suggestions,
  onPick,
  describe = (suggestion) => suggestion,
  opensAbove,
  value,
  onChange,
  onBlur,
  slotProps,
  ...fieldProps
}: SuggestingFieldProps) {
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState<string>();
  const [highlighted, setHighlighted] = useState(-1);
  const frame = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const isPrefilled = typed === undefined;
  useEffect(() => {
    // Typing then replaces what is there already.
    if (isPrefilled && document.activeElement === field.current) field.current?.select();
  }, [value, isPrefilled]);

  const fitting = suggestions.filter((each) =>
    describe(each)
      .toLowerCase()
      .includes(typed?.toLowerCase() ?? ""),
  );
  // A list of nothing but the typed text would cover other fields without offering anything more.
  const isComplete = fitting.length === 1 && fitting[0] === typed;
  const isListShown = isOpen && !fieldProps.disabled && fitting.length > 0 && !isComplete;
  const open = () => setOpen(true);
  const close = () => {
    setOpen(false);
    setTyped(undefined);
    setHighlighted(-1);
  };
  const combobox = useCombobox({
    isOpen: isListShown,
    count: fitting.length,
    highlighted,
    onHighlight: setHighlighted,
    onChoose(index) {
      onPick(fitting[index]!);
      close();
    },
    onClose: close,
    otherKeys: { ArrowDown: open, ArrowUp: open },
  });
  return (
    <div ref={frame}>
      <FormInputField
        {...fieldProps}
        value={value}
        inputRef={field}
        slotProps={{ ...slotProps, htmlInput: { ...slotProps?.htmlInput, ...combobox.inputProps } }}
        // Not for the focus that a page gives by itself: the list would cover the page before anybody has seen it.
        onFocus={({ target, relatedTarget }) =>
          setOpen(Boolean(target.closest("form")?.contains(relatedTarget)))
        }
        onClick={open}
        onChange={(event) => {
          open();
          setTyped(event.target.value);
          setHighlighted(-1);
          onChange?.(event);
        }}
        onBlur={(event) => {
          close();
          onBlur?.(event);
        }}
      />
      {isListShown && frame.current && (
        <OptionList
          combobox={combobox}
          anchor={frame.current}
          fullWidth
          position={{ placement: opensAbove ? "top-start" : "bottom-start", offset: [0, 5], flips: true }}
          aria-label={typeof fieldProps.label === "string" ? fieldProps.label : undefined}
        >
          {fitting.map((suggestion, index) => (
            <Option
              key={suggestion}
              combobox={combobox}
              index={index}
              isChosen={suggestion === String(value)}
            >
              {describe(suggestion)}
            </Option>
          ))}
        </OptionList>
      )}
    </div>
  );
}
