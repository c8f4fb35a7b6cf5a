/*
 * Lets the user pick a record by typing, or start a new one, in a single text field with a
 * virtualized list below it. The typed text filters the options into rows; the combobox turns keys
 * and clicks into choose, which hands an option to changeEntity or goes on to create. Leaving the
 * field drops the typed text, so it shows the label of the current value again. Two refs carry
 * what has just happened across blur and focus, so the order of the calls in leave, create and
 * choose matters.
 */
import { mdiFolderEditOutline } from "@mdi/js";
import { useForkRef } from "@mui/material/utils";
import { type MouseEvent, type ReactNode, type Ref, useMemo, useRef, useState } from "react";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { CloseIcon, createPathIcon, defineStyles, FormInputField, IconButton } from "../../kit/index.ts";
import { useCombobox } from "../../kit/selectors/use-combobox.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { keepFieldFocus } from "../parts/picker-field.tsx";
import { OptionPath } from "./option-path.tsx";
import {
  type AutocompleteOption,
  getOptionKey,
  getOptionLabel,
  getOptionPath,
  getRows,
  isCreateRow,
  shortenPath,
} from "./options.ts";
import { type AutocompleteEventSource, useAutocompleteEvents } from "./use-autocomplete-events.ts";
import { VirtualizedListbox } from "./virtualized-listbox.tsx";

interface EntityAutocompleteProps<Option> extends AutocompleteEventSource {
  entityOptions: Option[];
  autocompleteValue?: Option | null;
  changeEntity: (option: Option) => void;
  /** From the create row; in a snippet field, with the text that the field is left with. */
  createNewEntity?: (text?: string) => void;
  /** From the clear button. */
  onRemove?: () => void;
  /** For an optional field that its clear button closes. */
  isRemovableWhenEmpty?: boolean;
  handleGroupOpen?: () => void;
  /** The word after "Create " in the create row. */
  createEntityLabel?: string;
  autocompletePlaceholder?: string;
  startAdornment?: ReactNode;
  /** For the snippet field of a host or group. */
  endAdornmentIcon?: ReactNode;
  disabled?: boolean;
  keyFieldRef?: Ref<HTMLInputElement>;
  /** A text area of one row, which keeps the line breaks of a pasted key. */
  isMultiLine?: boolean;
}

const OpenGroupIcon = createPathIcon("OpenGroupIcon", mdiFolderEditOutline);

/**
 * The openGroup class name is taken from the third argument so that the field's hover and focus
 * rule can reveal the button, which is otherwise transparent.
 */
const useStyles = defineStyles<void, "openGroup">()((_theme, _parameters, classes) => ({
  field: {
    position: "relative",
    width: "100%",
    minWidth: 0,
    [`&:hover .${classes.openGroup}, &:focus-within .${classes.openGroup}`]: { opacity: 1 },
    "&& .MuiInputBase-multiline textarea": {
      padding: "8px 8px 8px 12px",
      overflow: "hidden",
      whiteSpace: "nowrap",
    },
  },
  openGroup: { opacity: 0 },
  covered: { "&& .MuiInputBase-input": { WebkitTextFillColor: "transparent !important" } },
  overlay: {
    position: "absolute",
    inset: "0 56px 0 12px",
    display: "flex",
    alignItems: "center",
    height: 36,
    fontSize: 14,
    pointerEvents: "none",
  },
  afterIcon: { left: 36 },
  dimmed: { opacity: 0.5 },
  create: { color: "var(--text-accent)", ...ellipsis, "& span": { color: "var(--text-primary)" } },
}));

/** A field that holds one group, key, snippet or character set, found by typing or made from the typed text. */
export function EntityAutocomplete<Option extends AutocompleteOption>(
  props: EntityAutocompleteProps<Option>,
) {
  const { entityOptions, autocompleteFieldName: kind, autocompleteValue: value, editableEntity } = props;
  const { classes, cx } = useStyles();
  // State instead of a ref, because the list needs this element as its anchor and can be drawn
  // only after a render that knows it.
  const [frame, setFrame] = useState<HTMLElement | null>(null);
  const input = useRef<HTMLInputElement>(null);
  const end = useRef<HTMLSpanElement>(null);
  const inputRef = useForkRef(input, props.keyFieldRef);
  const [isFocused, setFocused] = useState(false);
  const [isListWanted, setListWanted] = useState(false);
  // Undefined means that nothing has been typed and the label of the value is shown; an empty
  // string means that the user has emptied the field. The two must stay distinct, since Enter
  // treats them differently.
  const [typed, setTyped] = useState<string>();
  // Undefined until a row is highlighted by the user; the row in start is used till then.
  const [wanted, setHighlighted] = useState<number>();
  // Tells onBlur that the field was left by a choice or a creation. It is a ref because blur()
  // runs onBlur at once, before a state update could be seen.
  const isAnswered = useRef(false);
  // Stays set from a creation until the next focus, which it keeps from opening the list.
  const isCreating = useRef(false);

  const label = getOptionLabel(value);
  const text = typed ?? label;
  // Snippet and character set fields get no create row. A snippet field hands its text over on
  // blur instead.
  const canCreate = props.createNewEntity !== undefined && kind !== "snippet" && kind !== "charset";
  const { rows, numberOfSuggestions } = useMemo(
    () => getRows(entityOptions, text, canCreate),
    [entityOptions, text, canCreate],
  );
  // Enter must choose neither another one that merely holds the typed name, nor a namesake of the one that is chosen.
  const isMeant = (option: AutocompleteOption) =>
    value && typed === undefined
      ? getOptionKey(option) === getOptionKey(value)
      : getOptionLabel(option) === text.trim();
  // The options "prod-eu" and "prod" with "prod" typed give no create row, and meant is 1, so
  // Enter takes the exact name. With "pro" typed, where creation is allowed, the create row is row
  // 0, meant is -1 and start is 0: Enter creates.
  const meant = rows.findIndex((row) => !isCreateRow(row) && isMeant(row));
  // Whoever has emptied the field wants none of the list: Enter must not choose the first one.
  const start = typed === "" ? -1 : Math.max(0, meant);
  const isListShown = isFocused && isListWanted && !props.disabled && rows.length > 0;
  const events = useAutocompleteEvents(props, { numberOfSymbols: text.length, numberOfSuggestions });

  // The flag has to be set before the blur, or a snippet field would also create a snippet from
  // the text being left.
  const leave = () => {
    isAnswered.current = true;
    input.current?.blur();
  };
  // The name is missing when creation starts from an empty field with no options.
  const create = (name?: string) => {
    leave();
    isCreating.current = true;
    props.createNewEntity?.(name);
    events.creationStarted();
  };
  // The index counts the create row as well, so with one present the first match is reported as
  // position 1.
  const choose = (index: number) => {
    const row = rows[index]!;
    if (isCreateRow(row)) return create(row.inputValue);
    leave();
    // Tab goes on from what had the focus or a click last, which would be the list that closes or the field's buttons.
    end.current?.focus({ preventScroll: true });
    end.current?.blur();
    props.changeEntity(row);
    events.chosen(row, index);
  };

  // Resets what the previous visit left behind. Selecting the whole text lets the first typed
  // character replace the old label.
  const onFocus = () => {
    isAnswered.current = false;
    input.current?.select();
    setFocused(true);
    // From the form of the new record, the focus comes back by itself: Enter must not choose another one then.
    setListWanted(!isCreating.current);
    isCreating.current = false;
    setHighlighted(undefined);
    events.focused();
  };
  const onBlur = () => {
    setFocused(false);
    setTyped(undefined);
    // The text is still that of the last render, so clearing typed above does not lose it. Typing
    // "ls -la" over the label "ls" hands on "ls -la"; an empty or unchanged text creates nothing.
    if (kind === "snippet" && !isAnswered.current && text && text !== label) props.createNewEntity?.(text);
  };
  // With no options and no text there is no row to choose, so Enter starts a blank record where
  // creation is allowed.
  const enterWithoutList = () => {
    if (canCreate && entityOptions.length === 0 && text === "") create();
    // The value that an emptied field still has is shown again.
    else if (kind === "snippet" || typed === "") input.current?.blur();
  };
  // The highlight is capped because the rows can become fewer after it was set: a wanted row 6
  // among 3 rows becomes row 2. Home and End are taken over only while the list is shown.
  const combobox = useCombobox({
    isOpen: isListShown,
    count: rows.length,
    highlighted: Math.min(wanted ?? start, rows.length - 1),
    onHighlight: setHighlighted,
    onChoose: choose,
    onClose: () => input.current?.blur(),
    otherKeys: {
      Enter: enterWithoutList,
      Escape: () => input.current?.blur(),
      ArrowDown: () => setListWanted(true),
      ...(isListShown && { Home: () => setHighlighted(0), End: () => setHighlighted(rows.length - 1) }),
    },
  });

  // Chosen rows are told apart by key, so a namesake of the value is not marked. The full path is
  // given only for options that lie in a folder.
  const getRow = (index: number) => {
    const row = rows[index]!;
    if (!isCreateRow(row)) {
      const path = getOptionPath(row);
      return {
        content: <OptionPath path={shortenPath(path)} />,
        isChosen: Boolean(value) && getOptionKey(row) === getOptionKey(value!),
        fullPath: path.length > 1 ? path : undefined,
      };
    }
    // With the label "key" and the text "work" the row reads "Create key work". A FIDO field with
    // a label leaves out the typed text.
    const content = (
      <span className={classes.create}>
        {props.createEntityLabel && `Create ${props.createEntityLabel} `}
        {!(props.createEntityLabel && kind === "fido") && <span>{row.inputValue}</span>}
      </span>
    );
    return { content };
  };

  // Other kinds of record, or none, get neither the button that opens a group nor the snippet
  // icon.
  const hostOrGroup =
    editableEntity instanceof Host || editableEntity instanceof Group ? editableEntity : null;
  const button = (name: string, onClick: (() => void) | undefined) => ({
    "aria-label": name,
    size: "tiny" as const,
    color: "regularLight" as const,
    onMouseDown: keepFieldFocus,
    // Typed text is dropped before the handler runs, so the handler may still set its own, as
    // clear does; the later update wins.
    onClick: (event: MouseEvent) => {
      event.stopPropagation();
      setTyped(undefined);
      onClick?.();
    },
  });
  // While focused, the field has to look empty even if the value is still there, and the empty
  // string also keeps Enter from choosing the first row.
  const clear = () => {
    props.onRemove?.();
    if (isFocused) setTyped("");
  };
  const endAdornment = (
    <>
      {kind === "group" && !props.disabled && props.handleGroupOpen && hostOrGroup?.parentGroups[0] && (
        <IconButton {...button("Open group", props.handleGroupOpen)} className={classes.openGroup}>
          <OpenGroupIcon />
        </IconButton>
      )}
      {(value || props.isRemovableWhenEmpty) && !props.disabled && (
        <IconButton {...button("Clear", clear)}>
          <CloseIcon width={14} height={14} />
        </IconButton>
      )}
      {kind === "snippet" && hostOrGroup && props.endAdornmentIcon}
    </>
  );

  // An input cannot style parts of its text, so an unfocused field with folders hides its own text
  // and lays the path over it. On focus the plain label returns for editing.
  const path = value && !isFocused ? getOptionPath(value) : [];
  const hasOverlay = path.length > 1;
  return (
    <div ref={setFrame} className={classes.field}>
      <FormInputField
        name={kind}
        value={text}
        placeholder={props.autocompletePlaceholder}
        disabled={props.disabled}
        {...(props.isMultiLine && { multiline: true, rows: 1 })}
        inputRef={inputRef}
        className={cx(hasOverlay && classes.covered)}
        InputProps={{ startAdornment: props.startAdornment, endAdornment }}
        slotProps={{
          htmlInput: {
            ...combobox.inputProps,
            "aria-label": props.autocompletePlaceholder,
            onFocus,
            onBlur,
            // Opens the list in a field that is already focused but has it closed, as after a
            // creation.
            onClick: () => setListWanted(true),
          },
        }}
        onChange={({ target }) => {
          // Typing clears the old highlight, so the starting row is worked out anew for the new
          // matches.
          setTyped(target.value);
          setListWanted(true);
          setHighlighted(undefined);
        }}
      />
      <span ref={end} tabIndex={-1} />
      {hasOverlay && (
        <div
          aria-hidden
          className={cx(
            classes.overlay,
            Boolean(props.startAdornment) && classes.afterIcon,
            props.disabled && classes.dimmed,
          )}
        >
          <OptionPath path={shortenPath(path)} />
        </div>
      )}
      {isListShown && frame && (
        <VirtualizedListbox combobox={combobox} anchor={frame} rowCount={rows.length} getRow={getRow} />
      )}
    </div>
  );
}
