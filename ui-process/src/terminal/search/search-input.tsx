/*
 * Draws a search field whose text belongs to the caller: what is typed goes out through `onChange`
 * and shows only once it comes back as `search`. The sole state kept here is whether the input has
 * the focus, which is reported to the caller too. That state colours the magnifier, while the
 * width follows the focus through CSS alone.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { sidePanelTokens } from "../../kit/colors/side-panel-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { Input } from "../../kit/forms/small-fields.tsx";
import { SearchIcon } from "../../kit/icons/interface-icons.tsx";

const { searchBackgroundColor, searchColor, searchIconColor, searchPlaceholderColor } = sidePanelTokens;

/**
 * `dynamic` replaces the `flex: 1` of `container`: the field is at most 110px wide at rest, may
 * shrink, and asks for the full width while something in it has the focus.
 */
const useStyles = defineStyles()({
  container: {
    display: "flex",
    alignItems: "center",
    flex: 1,
    minWidth: 0,
    height: 30,
    paddingRight: 8,
    borderRadius: "var(--corner-radius-medium)",
    background: searchBackgroundColor.value,
    color: searchColor.value,
  },
  dynamic: { flex: "0 1 110px", transition: "flex-basis 0.2s", "&:focus-within": { flexBasis: "100%" } },
  icon: { width: 30, height: 30, color: searchIconColor.value },
  activeIcon: { color: searchColor.value },
  input: {
    flex: 1,
    minWidth: 0,
    "& .MuiInputBase-input::placeholder": { color: searchPlaceholderColor.value },
    "& ::-webkit-search-cancel-button": { display: "none" },
  },
});

interface SearchInputProps {
  search: string;
  onChange: (change: { search: string }) => void;
  /**
   * Gets true on focus and false on blur.
   */
  setIsSearchFocused?: (isFocused: boolean) => void;
  /** Takes little room until it is used, unless it stands alone. */
  isDynamicSize?: boolean;
  /**
   * Overrules `isDynamicSize`, so the field fills its row even without the focus.
   */
  isOnlySearch?: boolean;
  autofocus?: boolean;
  placeholder?: string;
}

/** A small search field for lists beside a terminal. */
export function SearchInput({
  search,
  onChange,
  setIsSearchFocused,
  isDynamicSize = false,
  isOnlySearch = false,
  autofocus = false,
  placeholder = "Search",
}: SearchInputProps) {
  const { classes, cx } = useStyles();
  // Lets the magnifier's button hand the focus to the input.
  const input = useRef<HTMLInputElement>(null);
  const [isFocused, setFocused] = useState(false);
  const changeFocus = (hasFocus: boolean) => {
    setIsSearchFocused?.(hasFocus);
    setFocused(hasFocus);
  };
  // The magnifier keeps its active colour after a blur for as long as there is text, so a list
  // that is still filtered can be told from one that is not.
  return (
    <search className={cx(classes.container, isDynamicSize && !isOnlySearch && classes.dynamic)}>
      <IconButton
        aria-label={placeholder}
        disableRipple
        className={cx(classes.icon, (isFocused || search) && classes.activeIcon)}
        // The input would lose the focus before the click.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => input.current?.focus()}
      >
        <SearchIcon />
      </IconButton>
      <Input
        type="search"
        className={classes.input}
        value={search}
        placeholder={placeholder}
        inputRef={input}
        autoFocus={autofocus}
        onChange={({ target }) => onChange({ search: target.value })}
        onFocus={() => changeFocus(true)}
        onBlur={() => changeFocus(false)}
      />
    </search>
  );
}
