import { useEffect, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { EnterpriseLocation } from "#shared/cloud/enterprise.ts";
import {
  clearPlaceSuggestions,
  EMPTY_LOCATION,
  enterprisePlaceSuggestionsSelector,
} from "#shared/state/enterprise-plan.ts";
import { InputField } from "../../kit/index.ts";
import { Option, OptionList } from "../../kit/selectors/option-list.tsx";
import { useCombobox } from "../../kit/selectors/use-combobox.ts";

interface PlaceAutocompleteProps {
  value: EnterpriseLocation;
  /** Brings the suggestions for a text into the state. */
  fetchOptions(text: string): void;
  /** Typing alone changes nothing: only a pick does, and emptying the field. */
  onChange(location: EnterpriseLocation): void;
}

const SEARCH_DELAY_MS = 300;

export function PlaceAutocomplete({ value, fetchOptions, onChange }: PlaceAutocompleteProps) {
  const dispatch = useDispatch();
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
  const isOpen = options.length > 0;
  const combobox = useCombobox({
    isOpen,
    count: options.length,
    highlighted,
    onHighlight: setHighlighted,
    onChoose: (index) => pick(options[index]!),
    onClose: () => dispatch(clearPlaceSuggestions()),
  });
  return (
    <div ref={field}>
      <InputField
        fullWidth
        autoFocus
        placeholder="City or town"
        value={typed ?? value.text}
        slotProps={{ htmlInput: combobox.inputProps }}
        onChange={({ target }) => type(target.value)}
      />
      {isOpen && field.current && (
        <OptionList combobox={combobox} anchor={field.current} fullWidth aria-label="Places">
          {options.map((option, index) => (
            <Option key={option.text} combobox={combobox} index={index} isChosen={option.text === value.text}>
              {option.text}
            </Option>
          ))}
        </OptionList>
      )}
    </div>
  );
}
