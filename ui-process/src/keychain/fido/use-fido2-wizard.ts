/*
 * Ties the key generation machine to a React form and to the keychain store. Label and vault flow
 * from the form into the machine as events; the finished key comes back through `onKeygenResult`,
 * is stored by a request and is then reported to the owner of the form. The returned `state` and
 * `send` are what the step views work with.
 */
import { useMachine } from "@xstate/react";
import { useEffect, useRef, useState } from "react";
import { useStore } from "react-redux";
import { securityKeys } from "#page-bridge/security-keys.ts";
import { setSshKey } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import {
  DEFAULT_PUBLIC_KEY_COMMENT,
  mapLibvellmarKeyTypeToUserFacingOne,
} from "#shared/records/key-types.ts";
import type { PreviewKey } from "#shared/records/preview-key.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { EntityForm } from "../../forms/index.ts";
import { getUniqueKeyLabel } from "../generation/generation-options.ts";
import { useIsMounted } from "../parts/use-is-mounted.ts";
import { Fido2Connection } from "./fido2-connection.ts";
import { createFIDO2KeygenStateMachine } from "./fido2-keygen-machine.ts";

interface WizardInputs {
  /** Holds the label and the vault of the new key. */
  form: EntityForm<PreviewKey>;
  wizardID: string;
  onKeyGenerated: (key: SshKey) => void;
  onCancel: () => unknown;
}

export type Fido2Wizard = ReturnType<typeof useFIDO2StateMachineForKeychain>;

/** Runs the wizard for as long as its form is shown, and stores the finished key in the keychain. */
export function useFIDO2StateMachineForKeychain(inputs: WizardInputs) {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const isMounted = useIsMounted();
  // The machine is created once and outlives many renders, so its callbacks read the current props
  // through this ref instead of those of the first render.
  const latest = useRef(inputs);
  latest.current = inputs;

  const [machine] = useState(() =>
    createFIDO2KeygenStateMachine({
      fido2: new Fido2Connection(() => securityKeys.connect()),
      onCancel: () => latest.current.onCancel(),
      async onKeygenResult({ sshKey, label, type, vault, passphrase }) {
        const entity = new SshKey({
          ...vault,
          label: label || getUniqueKeyLabel(store.getState(), mapLibvellmarKeyTypeToUserFacingOne(type)),
          private_key: sshKey.private_key,
          public_key: `${sshKey.public_key} ${DEFAULT_PUBLIC_KEY_COMMENT}`,
          passphrase,
        });
        const context = { wizardID: latest.current.wizardID, keySource: "Generated" };
        // A rejection here passes through to the machine, which keeps the key and can save it on
        // "RETRY".
        const saved = await dispatchRequest(runner, setSshKey, { entity, context });
        // If the form has gone in the meantime, the key is stored all the same and just the
        // callback is skipped.
        if (isMounted()) latest.current.onKeyGenerated(new SshKey(saved));
      },
    }),
  );
  const [state, send] = useMachine(machine, { input: {} });

  const { form } = inputs;
  const key = form.editableEntity;
  // Runs on mount and whenever the edited entity is replaced, so the machine holds the form's
  // label and vault before it hands over a key.
  useEffect(() => {
    send({ type: "SET_LABEL", data: key.label });
    send({ type: "CHANGE_VAULT", data: applyVaultConfig(key) });
  }, [send, key]);
  return { form, state, send };
}
