/*
 * Draws the terminal's search field with its two arrow buttons and leaves each decision to the
 * caller's callbacks. The input is uncontrolled, so the caller learns its text from `onChange` or
 * reads it through `innerRef`. The focus is watched on two levels: the input reports its own focus
 * and blur, and the element around it reports when the focus has left the field as a whole.
 */
import type { ChangeEvent, KeyboardEvent, MouseEvent, Ref } from "react";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { sidePanelTokens } from "../../kit/colors/side-panel-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { Input } from "../../kit/forms/small-fields.tsx";
import { DownArrowIcon, SearchIcon } from "../../kit/icons/interface-icons.tsx";

const {
  searchBackgroundColor,
  searchColor,
  searchIconColor,
  searchPlaceholderColor,
  iconColorHover,
  inputHoverColor,
} = sidePanelTokens;

/**
 * The border is transparent at rest, not absent, so its colour can appear on focus without moving
 * the content. `turned` makes the one arrow icon serve for both directions.
 */
const useStyles = defineStyles()({
  field: {
    display: "flex",
    alignItems: "center",
    height: 34,
    paddingLeft: 10,
    paddingRight: 4,
    border: "1px solid transparent",
    borderRadius: "var(--corner-radius-medium)",
    background: searchBackgroundColor.value,
    color: searchColor.value,
    transition: "border-color 0.15s",
    "&:focus-within": { borderColor: inputHoverColor.value },
  },
  icon: { flexShrink: 0, marginRight: 8, color: searchIconColor.value },
  activeIcon: { color: searchColor.value },
  input: {
    flex: 1,
    minWidth: 0,
    "& .MuiInputBase-input": { textOverflow: "ellipsis" },
    // Small enough for the shortcut to fit into the side panel.
    "& .MuiInputBase-input::placeholder": { color: searchPlaceholderColor.value, fontSize: 11 },
  },
  button: {
    width: 26,
    height: 26,
    color: searchIconColor.value,
    "&:hover": { color: iconColorHover.value },
  },
  turned: { transform: "rotate(180deg)" },
});

interface TerminalSearchFieldProps {
  searchPlaceholder: string;
  /** The input's initial text; after that it keeps its own. */
  searchValue: string;
  /**
   * Only colours the magnifier; it does not move the focus.
   */
  isActive: boolean;
  /** Called when the user has moved on to something else. */
  deleteFocus: () => void;
  innerRef: Ref<HTMLInputElement>;
  onPrev: () => void;
  onNext: () => void;
  onKeydown: (event: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) => void;
  /**
   * Bound to the mouse going down, before the browser moves the focus and the caret, so the
   * handler can still prevent both.
   */
  onClick: (event: MouseEvent) => void;
  onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => void;
  /**
   * Also called when the focus merely goes to one of the arrows, unlike `deleteFocus`.
   */
  onBlur: () => void;
  onFocus: () => void;
}

export function TerminalSearchField(props: TerminalSearchFieldProps) {
  const { classes, cx } = useStyles();
  return (
    <search
      className={classes.field}
      onBlur={({ currentTarget, relatedTarget }) => {
        // React lets blur events bubble, so a move from the input to an arrow arrives here too;
        // the arrow is inside, and nothing happens. If nothing takes the focus, `relatedTarget` is
        // null, `contains` gives false and `deleteFocus` is called.
        if (!currentTarget.contains(relatedTarget)) props.deleteFocus();
      }}
    >
      <SearchIcon className={cx(classes.icon, props.isActive && classes.activeIcon)} />
      <Input
        className={classes.input}
        defaultValue={props.searchValue}
        placeholder={props.searchPlaceholder}
        inputRef={props.innerRef}
        inputProps={{ "aria-label": "Search terminal", spellCheck: false }}
        onMouseDown={props.onClick}
        onChange={props.onChange}
        onKeyDown={props.onKeydown}
        onFocus={props.onFocus}
        onBlur={props.onBlur}
      />
      <IconButton aria-label="Previous match" className={classes.button} onClick={props.onPrev}>
        <DownArrowIcon className={classes.turned} />
      </IconButton>
      <IconButton aria-label="Next match" className={classes.button} onClick={props.onNext}>
        <DownArrowIcon />
      </IconButton>
    </search>
  );
}
