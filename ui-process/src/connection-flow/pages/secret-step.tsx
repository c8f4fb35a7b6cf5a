import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { setSshKey } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { extractVaultConfig } from "#shared/vaults/vault-record.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { InputField } from "../../kit/forms/input-field.tsx";
import { ContinueSplitButton, useSaveChoice } from "../controls/continue-split-button.tsx";
import type { FlowPageProps } from "../page-props.ts";
import { useHostCredentials } from "../use-host-credentials.ts";
import { useStepValues } from "../use-step-values.ts";
import { ownIdentityOf } from "../with-credentials.ts";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout, OtherMethodButton } from "./page-layout.tsx";
import { SharingNote } from "./sharing-note.tsx";

interface PassphraseStepProps extends FlowPageProps {
  onHandlePassphrase: (passphrase: string) => void;
  /** The server's own question, whose answer belongs to no key. */
  prompt?: string;
}

/** Asks for the passphrase that opens a key, or that the server wants to know. */
export function PassphraseStep(props: PassphraseStepProps) {
  const { connection, onClose, onHandlePassphrase, prompt, isSaveToggleDisabled, saves } = props;
  const runner = useWorkflows();
  const [{ passphrase = "" }, update] = useStepValues(connection.id, "requestPassphrase");
  const [{ key: pickedKey }] = useStepValues(connection.id, "pickedKey");
  // The key that was chosen in this attempt; the host's own may be another one, with a passphrase of its own.
  const ownKey = pickedKey ?? connection.host.getMergedConfigFor(connection.protocol)?.identity.ssh_key;
  const key = prompt === undefined ? ownKey : undefined;
  const { use } = useHostCredentials(props);
  const ownIdentity = ownIdentityOf(connection.host, connection.protocol);
  const isKeyEditable = useSelector((state: RootState) => canEditVaultDataSelector(state, key));
  const ableToSave = isKeyEditable && Boolean(ownIdentity?.is_visible || !isSaveToggleDisabled);

  const choice = useSaveChoice((isSaved) => {
    // The remembered choice counts only where the button says "Save".
    if (isSaved && ableToSave && key) {
      const entity = key.clone({ passphrase });
      saves.add(connection.id, "passphrase", () => dispatchRequest(runner, setSshKey, { entity }));
    }
    if (key) use({ ssh_key: key.clone({ passphrase }) });
    update({ passphrase: "" });
    onHandlePassphrase(passphrase);
  });
  return (
    <FlowPageLayout
      title={prompt === undefined ? "Please enter passphrase for key" : "The server asks for a passphrase"}
      text={prompt ?? (key && [key.label, key.type].filter(Boolean).join(", "))}
      onSubmit={choice.onClick}
    >
      <InputField
        type="password"
        label="Passphrase:"
        fullWidth
        autoFocus
        value={passphrase}
        onChange={({ target }) => update({ passphrase: target.value })}
      />
      {ableToSave && key && <SharingNote secret="passphrase" place={extractVaultConfig(key)} />}
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={<ContinueSplitButton {...choice} ableToSave={ableToSave} />}
      />
    </FlowPageLayout>
  );
}

interface PinStepProps extends FlowPageProps {
  /** Without a PIN, the login goes on without the key. */
  onHandlePIN: (pin: string | null) => void;
}

/** Asks for the PIN of a security key, which is never kept. */
export function PinStep({ connection, onClose, onHandlePIN }: PinStepProps) {
  const dispatch = useDispatch();
  const { id } = connection;
  const [{ pin = "" }, update] = useStepValues(id, "requestPIN");
  useEffect(() => {
    const properties = { fido2WizardSource: "Connection Flow", connectionID: id, wizardID: id };
    dispatch(analytics("fido2PinCodeRequested", properties));
  }, [dispatch, id]);

  const proceed = () => {
    update({ pin: "" });
    onHandlePIN(pin);
  };
  return (
    <FlowPageLayout
      title="Please enter PIN for key"
      text={ownIdentityOf(connection.host, connection.protocol)?.ssh_key?.type}
      onSubmit={proceed}
    >
      <InputField
        type="password"
        label="PIN:"
        fullWidth
        autoFocus
        value={pin}
        onChange={({ target }) => update({ pin: target.value })}
      />
      <ActionBar
        left={
          <>
            <CloseButton onClose={onClose} />
            <OtherMethodButton onClick={() => onHandlePIN(null)} />
          </>
        }
        right={
          <FlowButton color="accent" type="submit">
            Continue
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}
