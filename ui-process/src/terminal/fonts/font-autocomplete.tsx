/*
 * Shows a text field with a list of font families that is open exactly while the field has the
 * focus. The chosen font belongs to the parent: every choice goes out through `onChange` and comes
 * back as `font`. What the field shows, what filters the list and which option is highlighted are
 * three separate states, so that browsing can change the shown name without changing the filter.
 */
import "./terminal-fonts.css";
import { useEffect, useRef, useState } from "react";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { ListNotice, Option, OptionList } from "../../kit/selectors/option-list.tsx";
import { useCombobox } from "../../kit/selectors/use-combobox.ts";
import { toFontStack } from "./terminal-font.ts";

const RESET_AFTER_BLUR_MS = 400;
/** Above the field, the list leaves room for the label on the field's frame. */
const LIST_DISTANCE = 10;
const MAX_LIST_HEIGHT = "min(350px, 45vh)";

interface FontAutocompleteProps {
  font: string;
  onChange(family: string): void;
  fullWidth?: boolean;
  opensAbove?: boolean;
}

const findFamilies = (query: string) =>
  colorSchemes.getFontFamilies().filter((family) => family.toLowerCase().includes(query.toLowerCase()));

/** A field that filters the terminal's fonts. Browsing them with the arrow keys applies each at once. */
export function FontAutocomplete({ font, onChange, fullWidth, opensAbove }: FontAutocompleteProps) {
  const input = useRef<HTMLInputElement>(null);
  // State and not a ref, since the list needs the element as its anchor, and only a state change
  // renders again once it exists.
  const [frame, setFrame] = useState<HTMLDivElement | null>(null);
  const [isFocused, setFocused] = useState(false);
  const [text, setText] = useState(font);
  const [query, setQuery] = useState("");
  const [highlighted, setHighlighted] = useState(font);
  const matches = findFamilies(query);

  // Runs during browsing too: after an arrow key has applied a font, the field shows its full name
  // while `query` still holds what was typed, so the list keeps its matches.
  useEffect(() => setText(font), [font]);
  useEffect(() => {
    if (isFocused) return;
    setText(font);
    // The text goes back at once, but filter and highlight wait. Focus that returns within this
    // time cancels their reset.
    const timer = setTimeout(() => {
      setHighlighted(font);
      setQuery("");
    }, RESET_AFTER_BLUR_MS);
    return () => clearTimeout(timer);
  }, [isFocused, font]);

  const type = (typed: string) => {
    setText(typed);
    setQuery(typed);
    // `matches` still belongs to the former query at this point, so the typed text is searched for
    // here.
    const found = findFamilies(typed);
    // A highlighted font that still matches stays highlighted; otherwise the first match takes
    // over. With no match the highlight is kept, and its index in the list becomes -1.
    if (found[0] && !found.includes(highlighted)) setHighlighted(found[0]);
  };
  // Closing goes through the blur of the field, which alone sets `isFocused` to false.
  const leave = () => input.current?.blur();
  const combobox = useCombobox({
    isOpen: isFocused,
    count: matches.length,
    highlighted: matches.indexOf(highlighted),
    onHighlight(index, by) {
      setHighlighted(matches[index]!);
      // Highlighting by other means than a key only moves the mark and applies nothing.
      if (by === "key") onChange(matches[index]!);
    },
    onChoose(index) {
      onChange(matches[index]!);
      leave();
    },
    onClose: leave,
  });

  return (
    <div ref={setFrame}>
      <InputField
        fullWidth
        label="Font"
        inputRef={input}
        value={text}
        onChange={({ target }) => type(target.value)}
        onFocus={({ target }) => {
          setFocused(true);
          target.select();
        }}
        onBlur={() => setFocused(false)}
        InputProps={{ endAdornment: <DownArrowIcon style={{ marginRight: 6, pointerEvents: "none" }} /> }}
        slotProps={{
          input: { onClick: () => input.current?.focus() },
          htmlInput: { ...combobox.inputProps, spellCheck: false },
        }}
      />
      {isFocused && frame && (
        <OptionList
          combobox={combobox}
          anchor={frame}
          fullWidth={fullWidth}
          position={{
            placement: opensAbove ? "top-start" : "bottom-start",
            offset: [0, LIST_DISTANCE],
            flips: true,
          }}
          style={{ maxHeight: MAX_LIST_HEIGHT }}
        >
          {matches.map((family, index) => (
            <Option
              key={family}
              combobox={combobox}
              index={index}
              isChosen={family === font}
              style={{ fontFamily: toFontStack(family) }}
            >
              {family}
            </Option>
          ))}
          {matches.length === 0 && <ListNotice>No results</ListNotice>}
        </OptionList>
      )}
    </div>
  );
}
