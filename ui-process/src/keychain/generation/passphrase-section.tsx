/*
 * Draws the form card that sets how a new private key is protected. It keeps no state of its own:
 * the options come in from the parent, and an edit goes back through onChange as a complete new
 * options object, which the parent has to hand in again before the fields show it. Whether a
 * passphrase has been typed steers the rest, since without one the cipher and the rounds are
 * hidden and the save switch is disabled.
 */
import type { EncodingName } from "#shared/records/key-types.ts";
import {
  ButtonRowSelector,
  FormCard,
  FormInputField,
  FormTooltip,
  FormTooltipIcon,
  FormWarning,
  HidableField,
  Switcher,
} from "../../kit/index.ts";
import { SuggestingField } from "../../kit/selectors/suggesting-field.tsx";
import {
  checkRounds,
  ED_ROUNDS,
  ENCODING_NAMES,
  type EncryptionOptions,
  parseRounds,
} from "./generation-options.ts";

interface PassphraseSectionProps {
  options: EncryptionOptions;
  /**
   * The rounds also need a passphrase: true here has no visible effect while the passphrase is
   * empty.
   */
  showRounds: boolean;
  onChange: (options: EncryptionOptions) => void;
}

/** How a new private key is encrypted. */
export function PassphraseSection({ options, showRounds, onChange }: PassphraseSectionProps) {
  // Emptying the passphrase shows the switch as off but leaves options.savePassphrase as it was,
  // so a choice made earlier reappears once something is typed again.
  const hasPassphrase = options.passphrase !== "";
  // Merges a partial edit over the current options, so that changing the cipher, for example,
  // keeps the passphrase and the rounds.
  const change = (changes: Partial<EncryptionOptions>) => onChange({ ...options, ...changes });
  return (
    <FormCard>
      <FormInputField
        label="Passphrase"
        type="password"
        value={options.passphrase}
        onChange={({ target }) => change({ passphrase: target.value })}
      />
      <HidableField visible={hasPassphrase}>
        <ButtonRowSelector
          label="Cipher"
          items={ENCODING_NAMES}
          selectedItem={options.keyEncoding}
          onClick={(name) => change({ keyEncoding: name as EncodingName })}
        />
      </HidableField>
      <HidableField visible={hasPassphrase && showRounds}>
        <RoundsField options={options} onChange={(keyRounds) => change({ keyRounds })} />
      </HidableField>
      <Switcher
        fullWidth
        label="Save passphrase"
        checked={hasPassphrase && options.savePassphrase}
        disabled={!hasPassphrase}
        onChange={(savePassphrase) => change({ savePassphrase })}
      />
    </FormCard>
  );
}

function RoundsField({
  options,
  onChange,
}: {
  options: EncryptionOptions;
  onChange: (rounds: string) => void;
}) {
  // A warning replaces the tooltip under the field, while an error is shown inside it in place of
  // the general explanation. Input that parseRounds gives nothing for is answered with the
  // previous rounds, so the field keeps its old value.
  const { error, warning } = checkRounds(options);
  return (
    <div style={{ paddingTop: 10 }}>
      <SuggestingField
        label="Rounds"
        value={options.keyRounds}
        error={Boolean(error)}
        warning={Boolean(warning)}
        suggestions={ED_ROUNDS}
        onPick={onChange}
        onChange={({ target }) => onChange(parseRounds(target.value) ?? options.keyRounds)}
        // Downwards the list would cover what the line under the field says about the typed number.
        opensAbove
      />
      {warning ? (
        <FormWarning>{warning}</FormWarning>
      ) : (
        <FormTooltip icon={<FormTooltipIcon isFailed={Boolean(error)} />}>
          {error ??
            "Number of KDF rounds when saving ED25519 key. Higher numbers can increase protection of the private key but slower passphrase verification."}
        </FormTooltip>
      )}
    </div>
  );
}
