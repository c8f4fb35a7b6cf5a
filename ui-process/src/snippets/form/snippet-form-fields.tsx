import { useRef } from "react";
import type { Snippet } from "#shared/records/snippet.ts";
import { type EntityForm, FormSection, useFocusAfterSlide } from "../../forms/index.ts";
import { defineStyles, InputField } from "../../kit/index.ts";
import { SnippetTargetsSection } from "../targets/snippet-targets-section.tsx";
import { PackageField } from "./package-field.tsx";

const useStyles = defineStyles()({ script: { "& textarea": { fontFamily: "monospace", fontSize: 13 } } });

/** The body of a snippet's form, on the Snippets screen and beside a terminal. */
export function SnippetFormFields({
  form,
  onEditTargets,
}: {
  form: EntityForm<Snippet>;
  onEditTargets: () => void;
}) {
  const { classes } = useStyles();
  const snippet = form.editableEntity;
  const label = useRef<HTMLInputElement>(null);
  useFocusAfterSlide(label, snippet.local_id === null);
  return (
    <>
      <FormSection>
        <InputField
          {...form.field("label")}
          fullWidth
          inputRef={label}
          label="Action description"
          placeholder="Example: check network load"
          slotProps={{ inputLabel: { shrink: true }, htmlInput: { maxLength: 50 } }}
        />
        <PackageField form={form} />
        <InputField
          {...form.field("script", { required: !form.isDisabled })}
          fullWidth
          multiline
          minRows={6}
          maxRows={10}
          label="Script"
          className={classes.script}
          slotProps={{ inputLabel: { shrink: true }, htmlInput: { spellCheck: false } }}
        />
      </FormSection>
      <SnippetTargetsSection
        targetHosts={snippet.targetHosts}
        isDisabled={form.isDisabled}
        onEdit={onEditTargets}
      />
    </>
  );
}
