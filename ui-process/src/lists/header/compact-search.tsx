/*
 * Draws a search field that is folded down to its icon until it has the focus, contains text or is
 * the only search. The width is left to CSS: focus inside the element or a class sets the same
 * open style, and no open state is kept in React. The text belongs to the caller, which gets each
 * change and passes the new value back.
 */
import { type KeyboardEvent, type RefObject, useRef } from "react";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Input } from "../../kit/forms/small-fields.tsx";
import { SearchIcon } from "../../kit/icons/interface-icons.tsx";

interface CompactSearchProps {
  inputRef?: RefObject<HTMLInputElement | null>;
  search: string;
  onChange: (change: { search: string }) => void;
  onKeyDown?: (event: KeyboardEvent) => void;
  withoutMargins?: boolean;
  /** While it is used, it takes all the room that its row has left. */
  isDynamicSize?: boolean;
  /** It stands alone, and is always open. */
  isOnlySearch?: boolean;
}

const useStyles = defineStyles<void, "input">()((_theme, _parameters, classes) => {
  // Used twice below: under focus, and as a class that keeps the field open after the focus has
  // gone while it still holds text.
  const open = {
    flexBasis: "var(--open-width)",
    background: "var(--surface-additional-basic)",
    [`& .${classes.input}`]: { paddingRight: 10 },
  };
  // Closed, the basis of 30 pixels leaves room for the icon. Open, it becomes 220 pixels or the
  // full width of the row, but the field may still shrink, down to 30, when its neighbours need
  // the room.
  return {
    search: {
      "--open-width": "220px",
      display: "flex",
      flex: "0 1 30px",
      alignItems: "center",
      minWidth: 30,
      height: 30,
      marginRight: 5,
      overflow: "hidden",
      borderRadius: "var(--corner-radius-small-medium)",
      color: "var(--text-primary)",
      transition: "flex-basis 0.15s, background-color 0.15s",
      "&:focus-within": { ...open, boxShadow: "inset 0 0 0 1px var(--border-accent)" },
    },
    open,
    wide: { "--open-width": "100%" },
    withoutMargins: { marginRight: 0 },
    input: { flex: 1, minWidth: 0, "& ::-webkit-search-cancel-button": { display: "none" } },
  };
});

/** A magnifying glass that opens into a search field. */
export function CompactSearch({
  inputRef,
  search,
  onChange,
  onKeyDown,
  withoutMargins,
  isDynamicSize,
  isOnlySearch,
}: CompactSearchProps) {
  const { classes, cx } = useStyles();
  const ownRef = useRef<HTMLInputElement>(null);
  // The icon button needs a ref to focus the field, and that focus is what unfolds it, so an own
  // ref steps in when the caller gives none.
  const input = inputRef ?? ownRef;
  return (
    <search
      className={cx(
        classes.search,
        (search || isOnlySearch) && classes.open,
        (isDynamicSize || isOnlySearch) && classes.wide,
        withoutMargins && classes.withoutMargins,
      )}
    >
      <IconButton
        size="medium"
        aria-label="Open search"
        disableRipple
        tabIndex={-1}
        // The input would lose the focus before the click.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => input.current?.focus({ preventScroll: true })}
      >
        <SearchIcon />
      </IconButton>
      <Input
        type="search"
        placeholder="Search"
        className={classes.input}
        value={search}
        inputRef={input}
        inputProps={{ spellCheck: false }}
        onChange={({ target }) => onChange({ search: target.value })}
        onKeyDown={onKeyDown}
      />
    </search>
  );
}
