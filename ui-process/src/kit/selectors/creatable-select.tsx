import Chip from "@mui/material/Chip";
import { createFilterOptions } from "@mui/material/useAutocomplete";
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { InputField } from "../forms/input-field.tsx";
import { CloseIcon } from "../icons/interface-icons.tsx";
import { ListNotice, Option, OptionList } from "./option-list.tsx";
import { useCombobox } from "./use-combobox.ts";

interface CreatableSelectProps {
  "aria-label"?: string;
  options: readonly string[];
  /**
   * With `isMulti`, each value is a chip, and a text that is left in the field becomes one if it can; otherwise the only
   * one is the field's text.
   */
  value: readonly string[];
  isMulti?: boolean;
  /** Tab chooses, too. Without it, a text that was only begun changes nothing. */
  isChosenByTab?: boolean;
  /** Gets the option, or the new text. */
  onAdd: (text: string, isNew: boolean) => void;
  /** Without it, the only value comes back when Enter is pressed in the emptied field. */
  onRemove?: (text: string) => void;
  /** Whether the typed text may become a new option; by default, if there is none of that name. */
  isValidNewOption?: (text: string) => boolean;
  formatCreateLabel?: (text: string) => string;
  /** What the list says when it has no option; without it, the list is not shown then. */
  noOptionsMessage?: string;
  /** Ends an option of the list. */
  renderOptionEnd?: (option: string) => ReactNode;
  onInputChange?: (text: string) => void;
  onFocus?: () => void;
  onMenuOpen?: () => void;
  placeholder?: string;
  isDisabled?: boolean;
  startAdornment?: ReactNode;
  /** Shown in the field, at its end. */
  indicator?: ReactNode;
  /** Shown after the field, in the same row. */
  endAdornment?: ReactNode;
}

const findOptions = createFilterOptions<string>({ trim: true, ignoreAccents: false });
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 10, width: "100%", minWidth: 0 },
  field: {
    minWidth: 0,
    "&& .MuiInputBase-adornedStart": { paddingLeft: 10 },
  },
  withChips: {
    "& .MuiInputBase-root": { flexWrap: "wrap", gap: 4, minHeight: 36, padding: "6px 12px 6px 10px" },
    // The text stands behind the last chip, if it has room there.
    "& .MuiInputBase-root > span:first-of-type": { display: "contents" },
    "& .MuiInputBase-root .MuiInputBase-input": { flex: 1, width: 0, minWidth: 60, padding: "1px 4px" },
  },
  chip: {
    maxWidth: "min(355px, 100%)",
    height: 22,
    borderRadius: "var(--corner-radius-small-increased)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-primary)",
    fontSize: 12,
    "& .MuiChip-label": { padding: "0 8px" },
    "& .MuiChip-deleteIcon": {
      flexShrink: 0,
      width: 8,
      height: 8,
      margin: "0 8px 0 0",
      color: "var(--text-secondary)",
      "&:hover": { color: "var(--text-primary)" },
    },
  },
  marked: { boxShadow: "0 0 0 2px var(--input-border-focused)" },
});

/** A field in which one or more options are picked from a list, or typed anew. */
export function CreatableSelect({
  "aria-label": label,
  options,
  value,
  isMulti = false,
  isChosenByTab = false,
  isValidNewOption = (text) => ![...options, ...value].some((option) => isSame(option, text)),
  formatCreateLabel = (text) => `Create "${text}"`,
  noOptionsMessage = "No options",
  isDisabled,
  ...props
}: CreatableSelectProps) {
  const { classes, cx } = useStyles();
  const input = useRef<HTMLInputElement>(null);
  const [row, setRow] = useState<HTMLElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState<string>();
  const [highlighted, setHighlighted] = useState(0);
  /** The chip that the arrow keys have moved to; counted from the end, 0 is the input. */
  const [markedFromEnd, markFromEnd] = useState(0);

  useEffect(() => {
    // Typing then replaces the text.
    if (!isMulti && document.activeElement === input.current) input.current?.select();
  }, [isMulti, value[0]]);

  const text = typed?.trim() ?? "";
  const found = findOptions(isMulti ? options.filter((option) => !value.includes(option)) : [...options], {
    inputValue: text,
    getOptionLabel: (option) => option,
  });
  // Enter chooses the first option, which must not be another one that merely holds the typed name.
  const known = found.find((option) => isSame(option, text));
  const offered = known ? [known, ...found.filter((option) => option !== known)] : found;
  const canCreate = text !== "" && isValidNewOption(text);
  const count = offered.length + Number(canCreate);
  const isListShown = isOpen && !isDisabled && (count > 0 || noOptionsMessage !== "");

  const type = (next: string | undefined) => {
    setTyped(next);
    // Whoever has emptied the field wants none of the list: Enter must not choose the first one.
    setHighlighted(next === "" ? -1 : 0);
    markFromEnd(0);
    props.onInputChange?.(next ?? "");
  };
  const open = () => {
    if (isOpen || isDisabled) return;
    setOpen(true);
    setHighlighted(Math.max(0, isMulti ? 0 : offered.indexOf(value[0] ?? "")));
    props.onMenuOpen?.();
  };
  const close = () => {
    setOpen(false);
    type(undefined);
  };
  const leave = () => {
    // The whole window has lost the focus, and the user will go on here.
    if (document.activeElement === input.current) return;
    if (isMulti && (known || canCreate)) props.onAdd(known ?? text, !known);
    close();
  };
  const removeMarked = () => {
    const marked = value.at(-Math.max(1, markedFromEnd));
    if (marked !== undefined) props.onRemove?.(marked);
    markFromEnd(0);
  };
  const enterEmptied = () => {
    if (!isMulti && value[0] !== undefined) props.onRemove?.(value[0]);
    close();
  };
  const moveMark = (step: number) => () =>
    markFromEnd(Math.min(value.length, Math.max(0, markedFromEnd + step)));
  const combobox = useCombobox({
    isOpen: isListShown,
    count,
    highlighted: Math.min(highlighted, count - 1),
    onHighlight: setHighlighted,
    onChoose(index) {
      const option = offered[index];
      props.onAdd(option ?? text, option === undefined);
      close();
    },
    onClose: close,
    otherKeys: {
      ArrowDown: open,
      ArrowUp: open,
      ...(typed === "" && { Enter: enterEmptied }),
      ...(isMulti && !typed && { Backspace: removeMarked, ArrowLeft: moveMark(1), ArrowRight: moveMark(-1) }),
      ...(markedFromEnd > 0 && { Delete: removeMarked }),
    },
  });

  const chips =
    isMulti &&
    value.map((each, index) => (
      <Chip
        key={each}
        tabIndex={-1}
        label={each}
        className={cx(classes.chip, index === value.length - markedFromEnd && classes.marked)}
        deleteIcon={<CloseIcon />}
        onDelete={isDisabled ? undefined : () => props.onRemove?.(each)}
      />
    ));
  return (
    <div ref={setRow} className={classes.row} aria-disabled={isDisabled}>
      <InputField
        fullWidth
        disabled={isDisabled}
        inputRef={input}
        value={typed ?? (isMulti ? "" : (value[0] ?? ""))}
        placeholder={value.length === 0 ? props.placeholder : undefined}
        className={cx(classes.field, isMulti && classes.withChips)}
        InputProps={{
          startAdornment: (props.startAdornment || (isMulti && value.length > 0)) && (
            <>
              {props.startAdornment}
              {chips}
            </>
          ),
          endAdornment: props.indicator,
        }}
        slotProps={{
          htmlInput: {
            ...combobox.inputProps,
            onKeyDown(event: KeyboardEvent) {
              if (isChosenByTab && event.key === "Tab" && text) combobox.press("Enter");
              else combobox.inputProps.onKeyDown(event);
            },
            "aria-label": label,
            spellCheck: false,
            onFocus() {
              if (!isMulti) input.current?.select();
              props.onFocus?.();
              open();
            },
            onBlur: leave,
            onClick: open,
          },
        }}
        onChange={({ target }) => {
          open();
          type(target.value);
        }}
      />
      {props.endAdornment}
      {isListShown && row && (
        <OptionList combobox={combobox} anchor={row} fullWidth disablePortal>
          {offered.map((option, index) => (
            <Option
              key={option}
              combobox={combobox}
              index={index}
              isChosen={value.includes(option)}
              endAdornment={props.renderOptionEnd?.(option)}
            >
              {option}
            </Option>
          ))}
          {canCreate && (
            <Option combobox={combobox} index={offered.length}>
              {formatCreateLabel(text)}
            </Option>
          )}
          {count === 0 && <ListNotice>{noOptionsMessage}</ListNotice>}
        </OptionList>
      )}
    </div>
  );
}
