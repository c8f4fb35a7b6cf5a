import { useMemo, useRef } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { snippetsPackagesSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { tagsWithPermissionSelector } from "#shared/state/tags-filter.ts";
import { CreatableSelect } from "../../kit/index.ts";
import { TagIcon } from "./form-icons.ts";

interface TagOption {
  label: string;
  value: string;
}

const toOption = (text: string): TagOption => ({ label: text, value: text });
const contains = (text: string, typed: string) => text.toLowerCase().includes(typed.trim().toLowerCase());

interface TagsFieldProps {
  tags: string[];
  disabled: boolean;
  onChange: (tags: string[]) => void;
}

/** Offers the tags in use and the names of snippet packages, and makes a new tag of any other text. */
export function TagsField({ tags, disabled, onChange }: TagsFieldProps) {
  const { dispatch, getState } = useStore<RootState>();
  const knownTags = useSelector(tagsWithPermissionSelector);
  const packages = useSelector(snippetsPackagesSelector);
  const options = useMemo(
    () => [...new Set([...knownTags, ...packages].map(({ label }) => label))].filter(Boolean).map(toOption),
    [knownTags, packages],
  );
  const typed = useRef("");
  const offeredFor = (text: string) =>
    options.filter(({ value }) => !tags.includes(value) && contains(value, text));
  const report = (event: string, properties?: object) =>
    dispatch(
      analytics(event, {
        inputFieldType: "Tag",
        suggestedEntity: "Tag",
        numberOfSymbols: typed.current.length,
        numberOfSuggestions: offeredFor(typed.current).length,
        ...properties,
      }),
    );
  const reportChoice = (tag: string) =>
    report("entityAutocompleteItemPressed", {
      position: offeredFor(typed.current).findIndex(({ value }) => value === tag),
      numberOfLinkedElements: getState().entities.hosts.filter((host) => host.tags.includes(tag)).length,
    });

  return (
    <CreatableSelect<TagOption, true>
      isMulti
      aria-label="Tags"
      placeholder="Tags"
      startAdornment={<TagIcon />}
      isDisabled={disabled}
      isClearable={false}
      openMenuOnFocus
      tabSelectsValue={false}
      options={options}
      value={tags.map(toOption)}
      noOptionsMessage={() => null}
      filterOption={({ value }, text) => contains(value, text)}
      isValidNewOption={(text) =>
        text.trim() !== "" && !tags.includes(text.trim()) && offeredFor(text).length === 0
      }
      formatCreateLabel={(text) => `Create Tag ${text}`}
      onInputChange={(text, { action }) => {
        if (action === "input-change" || action === "input-blur") typed.current = text;
      }}
      onFocus={() => dispatch(analytics("entityAutocompleteFieldFocused", { inputFieldType: "Tag" }))}
      onMenuOpen={() => offeredFor("").length > 0 && report("entityAutocompleteShown")}
      onChange={(chosen, change) => {
        if (change.action === "create-option") dispatch(analytics("newTagCreated"));
        if (change.action === "select-option" && change.option) reportChoice(change.option.value);
        typed.current = "";
        onChange(chosen.map(({ value }) => value.trim()));
      }}
    />
  );
}
