import { ErrorWarning, InputField } from "../../kit/index.ts";
import type { ImportWizard } from "../use-import-state-machine.ts";

export function PassphraseField({ wizard: { context, send } }: { wizard: ImportWizard }) {
  const isInvalid = context.passphraseError !== undefined;
  return (
    <div>
      <InputField
        fullWidth
        autoFocus
        type="password"
        label="Passphrase"
        value={context.passphrase}
        error={isInvalid}
        onChange={({ target }) => send({ type: "CHANGE_PASSPHRASE", passphrase: target.value })}
      />
      <ErrorWarning fullWidth enter={isInvalid} errorMessage="Passphrase you entered is invalid." />
    </div>
  );
}
