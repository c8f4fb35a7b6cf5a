/*
 * Draws the charset row and the color theme row of a settings card. Both show values from the
 * section's merged config, but whether a row counts as filled goes by the saved config. Edits go
 * through the section's change, where a null gives up the record's own value.
 */
import { type ReactNode, useState } from "react";
import { supportedCharsets } from "#shared/connecting/constants.ts";
import { EntityAutocomplete, FormSlider } from "../../forms/index.ts";
import { SelectColorThemeForm } from "../../terminal/themes/select-color-theme-form.tsx";
import { ThemeField } from "../../terminal/themes/theme-field.tsx";
import { CharsetIcon } from "../forms/form-icons.ts";
import { OptionalRow } from "./section-card.tsx";
import type { Section } from "./use-section.ts";

/**
 * Copied once at load, so that rows pass the same array on every render.
 */
const charsets: string[] = [...supportedCharsets];

/**
 * A charset missing from config.current shows as a placeholder alone. A saved "UTF-8" counts as an
 * unfilled row.
 */
export function CharsetRow({ section, icon = <CharsetIcon /> }: { section: Section; icon?: ReactNode }) {
  const { config, change } = section;
  return (
    <OptionalRow section={section} isFilled={section.savedConfig.charset !== "UTF-8"}>
      <EntityAutocomplete
        autocompleteFieldName="charset"
        autocompletePlaceholder={config.charset}
        autocompleteValue={config.current?.charset}
        entityOptions={charsets}
        startAdornment={icon}
        disabled={section.disabled}
        changeEntity={(charset) => change({ charset })}
        onRemove={() => change({ charset: null })}
      />
    </OptionalRow>
  );
}

/**
 * A submitted scheme is stored and reported to analytics by change; the null from onRemove is
 * stored too, but change returns before its report.
 */
export function ThemeRow({ section }: { section: Section }) {
  const { config, change } = section;
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <>
      <OptionalRow section={section} isFilled={section.savedConfig.color_scheme}>
        <ThemeField
          value={config.color_scheme}
          source={config.colorSchemeSource}
          disabled={section.disabled}
          onOpen={() => setOpen(true)}
          onRemove={() => change({ color_scheme: null })}
        />
      </OptionalRow>
      <FormSlider open={isOpen} onClose={close}>
        <SelectColorThemeForm
          scheme={config.color_scheme?.toLowerCase()}
          source={section.themeSource}
          onClose={close}
          onSubmit={(color_scheme) => {
            change({ color_scheme });
            close();
          }}
        />
      </FormSlider>
    </>
  );
}
