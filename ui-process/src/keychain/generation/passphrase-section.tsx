import { useState } from "react";
import type { EncodingName } from "#shared/records/key-types.ts";
import {
  ButtonRowSelector,
  defineStyles,
  FormCard,
  FormInputField,
  FormTooltip,
  FormTooltipIcon,
  FormWarning,
  HidableField,
  Item,
  List,
  Switcher,
  TextFieldDropdown,
} from "../../kit/index.ts";
import {
  checkRounds,
  ED_ROUNDS,
  ENCODING_NAMES,
  type EncryptionOptions,
  parseRounds,
} from "./generation-options.ts";

interface PassphraseSectionProps {
  options: EncryptionOptions;
  showRounds: boolean;
  onChange: (options: EncryptionOptions) => void;
}

const useStyles = defineStyles()({ suggestions: { padding: 5 }, rounds: { paddingTop: 10 } });

/** How a new private key is encrypted. */
export function PassphraseSection({ options, showRounds, onChange }: PassphraseSectionProps) {
  const hasPassphrase = options.passphrase !== "";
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
  const { classes } = useStyles();
  const [frame, setFrame] = useState<HTMLElement | null>(null);
  const [isSuggesting, setSuggesting] = useState(false);
  const { error, warning } = checkRounds(options);
  const choose = (rounds: string) => {
    setSuggesting(false);
    onChange(rounds);
  };
  return (
    <div className={classes.rounds}>
      <div ref={setFrame}>
        <FormInputField
          label="Rounds"
          value={options.keyRounds}
          error={Boolean(error)}
          warning={Boolean(warning)}
          onFocus={() => setSuggesting(true)}
          onBlur={() => setSuggesting(false)}
          // The list would cover what the line under the field says about the typed number.
          onChange={({ target }) => choose(parseRounds(target.value) ?? options.keyRounds)}
        />
      </div>
      <TextFieldDropdown
        isOpen={isSuggesting}
        anchorEl={frame}
        offset={[0, 5]}
        fadeTime={100}
        disableArrow
        fullWidth
      >
        <List className={classes.suggestions} onMouseDown={(event) => event.preventDefault()}>
          {ED_ROUNDS.map((rounds) => (
            <Item key={rounds} disableIcons title={rounds} tabIndex={-1} onClick={() => choose(rounds)} />
          ))}
        </List>
      </TextFieldDropdown>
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
