/*
 * Shows the choices for a new key and the button that starts its generation. Both parts are driven
 * by the same `generation` object, so pressing Enter in the form and clicking the button call the
 * same function, and each change goes back through `changeOptions`.
 */
import { Button, ButtonRowSelector, FormCard } from "../../kit/index.ts";
import { LabelField } from "../parts/label-field.tsx";
import { FailureHint, FormCardKeyProgress } from "../parts/status-cards.tsx";
import { SubmitOnEnter } from "../parts/submit-on-enter.tsx";
import { KEY_NAMES, KEY_TYPE_CONFIG } from "./generation-options.ts";
import { PassphraseSection } from "./passphrase-section.tsx";
import type { KeyGeneration } from "./use-key-generation.ts";

/**
 * Has the same order as `KEY_NAMES`, because the selector reports a display name that must be
 * mapped back by index: "ML-DSA" is found at 3, where `KEY_NAMES` holds "MLDSA".
 */
const displayNames = KEY_NAMES.map((name) => KEY_TYPE_CONFIG[name].displayName);

/** The choices for a new key, for every form that generates one. */
export function KeygenForm({ generation }: { generation: KeyGeneration }) {
  const { form, options, changeOptions } = generation;
  // Replaces the whole form while a key is being made, so the options cannot be edited during that
  // time.
  if (generation.isGenerating) return <FormCardKeyProgress message="Generating the key..." />;
  const { displayName, info, size } = KEY_TYPE_CONFIG[options.keyName];
  return (
    <SubmitOnEnter onSubmit={generation.generateNewKey}>
      {generation.hasFailed && (
        <FailureHint title="Key generation failed" message="No key was saved. Please try again." />
      )}
      <FormCard>
        <LabelField {...form.field("label")} icon="key" autoFocus />
        <ButtonRowSelector
          label="Key type"
          items={displayNames}
          selectedItem={displayName}
          info={info}
          onClick={(name) => changeOptions({ keyName: KEY_NAMES[displayNames.indexOf(name)] })}
        />
        {size && (
          <ButtonRowSelector
            label={size.label}
            items={size.choices}
            selectedItem={options[size.option]}
            onClick={(choice) => changeOptions({ [size.option]: choice })}
          />
        )}
      </FormCard>
      <PassphraseSection
        options={options.encryptionOptions}
        showRounds={options.keyName === "ED25519"}
        onChange={(encryptionOptions) => changeOptions({ encryptionOptions })}
      />
    </SubmitOnEnter>
  );
}

export function GenerateButton({ generation }: { generation: KeyGeneration }) {
  // Rendered apart from the form, so it stays visible and shows progress while the form is
  // replaced.
  return (
    <Button
      color="accent"
      fullWidth
      disabled={!generation.isValid}
      progress={generation.isGenerating}
      onClick={generation.generateNewKey}
    >
      Generate & save
    </Button>
  );
}
