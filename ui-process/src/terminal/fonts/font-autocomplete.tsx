import "./terminal-fonts.css";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { themeColors, useThemeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { CheckIcon, DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { PositionedLayer } from "../../kit/popups/positioned-layer.tsx";
import { toFontStack } from "./terminal-font.ts";

const RESET_AFTER_BLUR_MS = 400;
/** Above the field, the list leaves room for the label on the field's frame. */
const LIST_DISTANCE = 10;

const useStyles = defineStyles()({
  list: {
    minWidth: 240,
    maxHeight: 350,
    padding: 5,
    overflowY: "auto",
    border: "1px solid var(--border-basic)",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-c)",
    boxShadow: "0 5px 20px rgb(0 0 0 / 15%)",
    color: "var(--text-primary)",
    fontSize: 14,
  },
  option: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 20,
    height: 32,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    "&[role=option]:hover, &[aria-selected=true]": { background: "var(--surface-additional-basic)" },
  },
  arrow: { marginRight: 6, pointerEvents: "none" },
  inScheme: {
    "--card-c": themeColors.backgroundColor,
    "--main-form-bg": themeColors.backgroundColor,
    "--text-primary": themeColors.foregroundColor,
    "--form-input-text-color": themeColors.foregroundColor,
    "--text-secondary": themeColors.foregroundColorA50,
    "--border-basic": themeColors.foregroundColorA25,
    "--surface-additional-basic": themeColors.foregroundColorA10,
    "--input-border-focused": themeColors.uiColor,
  },
});

interface FontAutocompleteProps {
  font: string;
  onChange(family: string): void;
  fullWidth?: boolean;
  opensAbove?: boolean;
  /** Draws the field and its list in the colours of a terminal. */
  colorScheme?: Parameters<typeof useThemeColors>[0];
}

const findFamilies = (query: string) =>
  colorSchemes.getFontFamilies().filter((family) => family.toLowerCase().includes(query.toLowerCase()));

/** A field that filters the terminal's fonts. Browsing them with the arrow keys applies each at once. */
export function FontAutocomplete({
  font,
  onChange,
  fullWidth,
  opensAbove,
  colorScheme,
}: FontAutocompleteProps) {
  const { classes, cx } = useStyles();
  const colors = cx(useThemeColors(colorScheme).terminalColors, colorScheme && classes.inScheme);
  const listId = useId();
  const input = useRef<HTMLInputElement>(null);
  const [frame, setFrame] = useState<HTMLDivElement | null>(null);
  const [isFocused, setFocused] = useState(false);
  const [text, setText] = useState(font);
  const [query, setQuery] = useState("");
  const [highlighted, setHighlighted] = useState(font);
  const matches = findFamilies(query);
  const position = matches.indexOf(highlighted);

  useEffect(() => setText(font), [font]);
  useEffect(() => {
    if (isFocused) return;
    setText(font);
    const timer = setTimeout(() => {
      setHighlighted(font);
      setQuery("");
    }, RESET_AFTER_BLUR_MS);
    return () => clearTimeout(timer);
  }, [isFocused, font]);
  useEffect(() => {
    document.getElementById(`${listId}-${position}`)?.scrollIntoView({ block: "nearest" });
  }, [isFocused, position]);

  const choose = (family: string | undefined) => {
    if (!family) return;
    setHighlighted(family);
    onChange(family);
  };
  const chooseAndLeave = (family: string) => {
    choose(family);
    input.current?.blur();
  };
  const type = (typed: string) => {
    setText(typed);
    setQuery(typed);
    const found = findFamilies(typed);
    if (found[0] && !found.includes(highlighted)) setHighlighted(found[0]);
  };
  const keys: Record<string, () => unknown> = {
    ArrowDown: () => choose(matches[(position + 1) % matches.length]),
    ArrowUp: () => choose(matches.at(Math.max(position, 0) - 1)),
    Enter: () => position !== -1 && chooseAndLeave(highlighted),
    Escape: () => input.current?.blur(),
  };
  const handleKey = (event: KeyboardEvent) => {
    if (!keys[event.key]) return;
    event.preventDefault();
    event.stopPropagation();
    keys[event.key]!();
  };

  return (
    <div ref={setFrame} className={colors}>
      <InputField
        fullWidth
        label="Font"
        inputRef={input}
        value={text}
        onChange={({ target }) => type(target.value)}
        onKeyDown={handleKey}
        onFocus={({ target }) => {
          setFocused(true);
          target.select();
        }}
        onBlur={() => setFocused(false)}
        InputProps={{ endAdornment: <DownArrowIcon className={classes.arrow} /> }}
        slotProps={{
          input: { onClick: () => input.current?.focus() },
          htmlInput: {
            role: "combobox",
            spellCheck: false,
            autoComplete: "off",
            "aria-expanded": isFocused,
            "aria-controls": listId,
            "aria-activedescendant": `${listId}-${position}`,
          },
        }}
      />
      {isFocused && frame && (
        <PositionedLayer
          id={listId}
          role="listbox"
          tabIndex={-1}
          anchor={frame}
          fullWidth={fullWidth}
          position={{
            placement: opensAbove ? "top-start" : "bottom-start",
            offset: [0, LIST_DISTANCE],
            flips: true,
          }}
          className={cx(colors, classes.list)}
          // The list is only open while the field has the focus.
          onMouseDown={(event) => event.preventDefault()}
        >
          {matches.map((family, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field handles the keys
            <div
              key={family}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={family === highlighted}
              className={classes.option}
              style={{ fontFamily: toFontStack(family) }}
              onClick={() => chooseAndLeave(family)}
            >
              {family}
              {family === highlighted && <CheckIcon />}
            </div>
          ))}
          {matches.length === 0 && <div className={classes.option}>No results</div>}
        </PositionedLayer>
      )}
    </div>
  );
}
