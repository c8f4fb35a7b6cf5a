import { useMemo, useRef } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { snippetsPackagesSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { tagsWithPermissionSelector } from "#shared/state/tags-filter.ts";
import { CreatableSelect } from "../../kit/index.ts";
import { TagIcon } from "./form-icons.ts";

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
    () => [...new Set([...knownTags, ...packages].map(({ label }) => label))].filter(Boolean),
    [knownTags, packages],
  );
  const typed = useRef("");
  const offeredFor = (text: string) => options.filter((tag) => !tags.includes(tag) && contains(tag, text));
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
      position: offeredFor(typed.current).indexOf(tag),
      numberOfLinkedElements: getState().entities.hosts.filter((host) => host.tags.includes(tag)).length,
    });

  return (
    <CreatableSelect
      isMulti
      aria-label="Tags"
      placeholder="Tags"
      startAdornment={<TagIcon />}
      isDisabled={disabled}
      options={options}
      value={tags}
      noOptionsMessage=""
      isValidNewOption={(text) => !tags.includes(text) && offeredFor(text).length === 0}
      formatCreateLabel={(text) => `Create Tag ${text}`}
      onInputChange={(text) => {
        typed.current = text;
      }}
      onFocus={() => dispatch(analytics("entityAutocompleteFieldFocused", { inputFieldType: "Tag" }))}
      onMenuOpen={() => offeredFor("").length > 0 && report("entityAutocompleteShown")}
      onAdd={(tag, isNew) => {
        if (isNew) dispatch(analytics("newTagCreated"));
        else reportChoice(tag);
        onChange([...tags, tag.trim()]);
      }}
      onRemove={(removed) => onChange(tags.filter((tag) => tag !== removed))}
    />
  );
}
