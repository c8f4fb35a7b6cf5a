/*
 * Lays out the fields of a snippet and ties them to the form object that the caller owns. The
 * label has two uses: it names the snippet and is the prompt from which useScriptGeneration fills
 * the script field. Targets are only displayed here, and editing them is handed back to the caller
 * through onEditTargets.
 */
import { useRef } from "react";
import type { Snippet } from "#shared/records/snippet.ts";
import { type EntityForm, FormSection, useFocusAfterSlide } from "../../forms/index.ts";
import { defineStyles, IconButton, InputField, Tooltip } from "../../kit/index.ts";
import { AiIcon } from "../snippet-icons.ts";
import { SnippetTargetsSection } from "../targets/snippet-targets-section.tsx";
import { PackageField } from "./package-field.tsx";
import { ShellAssistHint } from "./shell-assist-hint.tsx";
import { useScriptGeneration } from "./use-script-generation.ts";

const useStyles = defineStyles()({
  script: { "&&": { marginTop: 15 }, "& textarea": { fontFamily: "monospace", fontSize: 13 } },
  failure: {
    margin: 0,
    color: "var(--text-error)",
    fontSize: 12,
    lineHeight: "18px",
    animation: "kit-fade-in 0.3s",
  },
});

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
  // A null local_id marks a snippet that is not stored yet. Only then does the label take the
  // focus, so opening an existing snippet does not put the cursor into it.
  useFocusAfterSlide(label, snippet.local_id === null);
  const { isOffered, canGenerate, isBusy, failure, generate } = useScriptGeneration(form);
  // The span is there for the tooltip: a disabled button fires no pointer events in browsers, so
  // without a wrapper the hint would be missing just when the description is too short. When
  // generation is not offered the value is false, which React renders as nothing.
  const generateButton = isOffered && (
    <Tooltip title="Write the script from this description" describeChild disableInteractive>
      <span>
        <IconButton
          size="small"
          color="accent"
          aria-label="Generate script"
          disabled={!canGenerate}
          progress={isBusy}
          onClick={generate}
        >
          <AiIcon />
        </IconButton>
      </span>
    </Tooltip>
  );
  // The script is marked as required only while the form can be edited, as a reader could not fill
  // it in. The failure text has the alert role so that screen readers announce it when it appears.
  return (
    <>
      {isOffered && <ShellAssistHint />}
      <FormSection>
        <InputField
          {...form.field("label")}
          fullWidth
          inputRef={label}
          label="Action description"
          InputProps={{ endAdornment: generateButton }}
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
        {failure && (
          <p role="alert" className={classes.failure}>
            Snippet generation is not available at the moment, please try again later.
            <br />
            {failure.message}
          </p>
        )}
      </FormSection>
      <SnippetTargetsSection
        targetHosts={snippet.targetHosts}
        isDisabled={form.isDisabled}
        onEdit={onEditTargets}
      />
    </>
  );
}
