import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { EnterpriseLocation } from "#shared/cloud/enterprise.ts";
import {
  clearPlaceSuggestions,
  EMPTY_LOCATION,
  enterprisePlaceSuggestionsSelector,
} from "#shared/state/enterprise-plan.ts";
import { CheckIcon, defineStyles, InputField } from "../../kit/index.ts";
import { PositionedLayer } from "../../kit/popups/positioned-layer.tsx";
import { ellipsis } from "../../kit/shared-rules.ts";

interface PlaceAutocompleteProps {
  value: EnterpriseLocation;
  /** Brings the suggestions for a text into the state. */
  fetchOptions(text: string): void;
  /** Typing alone changes nothing: only a pick does, and emptying the field. */
  onChange(location: EnterpriseLocation): void;
}

const SEARCH_DELAY_MS = 300;
const position = { placement: "bottom-start", offset: [0, 4] } as const;

const useStyles = defineStyles()({
  list: {
    maxHeight: 240,
    padding: 5,
    overflowY: "auto",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--border-light), 0 5px 20px rgb(0 0 0 / 15%)",
    color: "var(--text-primary)",
  },
  option: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 10,
    height: 32,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-increased)",
    fontSize: 14,
    "& > span": ellipsis,
    "&:hover, &[aria-selected=true]": { background: "var(--surface-hover-basic)" },
  },
});

export function PlaceAutocomplete({ value, fetchOptions, onChange }: PlaceAutocompleteProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const id = useId();
  const field = useRef<HTMLDivElement>(null);
  const suggestions = useSelector(enterprisePlaceSuggestionsSelector);
  /** What the user has typed since the last pick. */
  const [typed, setTyped] = useState<string>();
  const [highlighted, setHighlighted] = useState(-1);
  // The suggestions are shared by all windows, and an answer may come after a pick: they show only while typing.
  const options = typed ? suggestions : [];

  useEffect(() => {
    if (!typed) return;
    const timer = setTimeout(fetchOptions, SEARCH_DELAY_MS, typed);
    return () => clearTimeout(timer);
  }, [typed]);
  useEffect(() => {
    document.getElementById(`${id}-${highlighted}`)?.scrollIntoView({ block: "nearest" });
  }, [highlighted]);

  const pick = (location: EnterpriseLocation) => {
    setTyped(undefined);
    dispatch(clearPlaceSuggestions());
    onChange(location);
  };
  const type = (text: string) => {
    setHighlighted(-1);
    if (text) setTyped(text);
    else pick(EMPTY_LOCATION);
  };
  const followKey = (event: KeyboardEvent) => {
    const { length } = options;
    const option = options[highlighted];
    if (length === 0) return;
    if (event.key === "ArrowDown") setHighlighted((highlighted + 1) % length);
    else if (event.key === "ArrowUp") setHighlighted((highlighted > 0 ? highlighted : length) - 1);
    else if (event.key === "Enter" && option) pick(option);
    else return;
    event.preventDefault();
  };

  const isOpen = options.length > 0;
  const combobox = {
    role: "combobox",
    "aria-expanded": isOpen,
    "aria-controls": id,
    "aria-activedescendant": options[highlighted] && `${id}-${highlighted}`,
  };
  return (
    <div ref={field}>
      <InputField
        fullWidth
        autoFocus
        autoComplete="off"
        placeholder="City or town"
        value={typed ?? value.text}
        slotProps={{ htmlInput: combobox }}
        onChange={({ target }) => type(target.value)}
        onKeyDown={followKey}
      />
      {isOpen && field.current && (
        <PositionedLayer anchor={field.current} position={position} fullWidth>
          <div id={id} role="listbox" aria-label="Places" className={classes.list}>
            {options.map((option, index) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and handles the keys
              <div
                key={option.text}
                id={`${id}-${index}`}
                role="option"
                tabIndex={-1}
                aria-selected={index === highlighted}
                className={classes.option}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => pick(option)}
              >
                <span>{option.text}</span>
                {option.text === value.text && <CheckIcon />}
              </div>
            ))}
          </div>
        </PositionedLayer>
      )}
    </div>
  );
}
