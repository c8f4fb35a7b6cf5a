import { useState } from "react";
import { useDispatch, useStore } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { generateSepKey, setHardwareKeys } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { KEYS_MODULE } from "#shared/channels.ts";
import { failureOf } from "#shared/failure.ts";
import { CancelledByUser, WindowsHelloUnavailable } from "#shared/fido/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { HardwareKey, type HardwareKeyFields } from "#shared/records/hardware-key.ts";
import { hardwareKeysSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getUniqueTitle } from "#shared/state/tab-titles.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { FormPanel, useCommonForm } from "../../forms/index.ts";
import { Button, FormCard, Hint, InfoIcon } from "../../kit/index.ts";
import { PersonalVaultPresenter } from "../../vaults/index.ts";
import type { GenerationPanelProps } from "../generation/keygen-panel.tsx";
import { LabelField } from "../parts/label-field.tsx";
import { FactRow, FailureHint } from "../parts/status-cards.tsx";
import { SubmitOnEnter } from "../parts/submit-on-enter.tsx";
import { useIsMounted } from "../parts/use-is-mounted.ts";
import { type BiometricStorage, biometricBackends } from "./biometric-backend.ts";

/** Makes a key in the platform's key store, which the key in the form names. */
export function BiometricKeygenPanel({ onKeyGenerated, onClose }: GenerationPanelProps<HardwareKey>) {
  const dispatch = useDispatch();
  const isMounted = useIsMounted();
  const form = useCommonForm({
    formType: "sepKeygen",
    entityClass: HardwareKey,
    isValidForSaving: () => true,
  });
  const key = form.editableEntity;
  const { generateNewKey, isGenerating, error } = useBiometricKeyGeneration(key);

  const submit = async () => {
    if (isGenerating) return;
    const location = key.nameInAnalytic;
    dispatch(analytics("generateBiometricKeyButtonPressed", { keychainItemLocation: location }));
    const saved = await generateNewKey();
    if (!saved) return;
    dispatch(analytics("keychainItemCreated", { source: "Generated", location, type: "Biometric Key" }));
    if (isMounted()) onKeyGenerated(saved);
  };
  const button = (
    <Button color="accent" progress={isGenerating} onClick={submit}>
      Generate
    </Button>
  );
  return (
    <FormPanel
      title="Generate Biometric Key"
      subtitle={<PersonalVaultPresenter variant="small" />}
      footer={button}
      onClose={onClose}
    >
      <SubmitOnEnter onSubmit={submit}>
        <Hint color="promo" size="medium" icon={InfoIcon} body={backendOf(key).description} />
        <FormCard>
          <LabelField {...form.field("label")} icon="sep_key" autoFocus />
          <FactRow name="Type">ECDSA</FactRow>
          <FactRow name="Key Size">256</FactRow>
        </FormCard>
        {error && <FailureHint message={`An error has occurred: ${error}`} />}
      </SubmitOnEnter>
    </FormPanel>
  );
}

const backendOf = ({ storage }: HardwareKey) => biometricBackends[storage as BiometricStorage];

function useBiometricKeyGeneration(key: HardwareKey) {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const [isGenerating, setGenerating] = useState(false);
  const [error, setError] = useState<string>();

  async function create(label: string): Promise<HardwareKeyFields> {
    if (!key.isWindowsHello()) return dispatchRequest(runner, generateSepKey, { label });
    const { credentialId, publicKey } = await loadFromBridge(KEYS_MODULE).createWindowsHelloKey(label);
    const made = key.clone({ label, credentialId, public_key: publicKey });
    return (await dispatchRequest(runner, setHardwareKeys, [made]))[0]!;
  }

  async function generateNewKey(): Promise<HardwareKey | undefined> {
    setGenerating(true);
    const taken = hardwareKeysSelector(store.getState()).map(({ label }) => label);
    try {
      return new HardwareKey(await create(getUniqueTitle(key.label || backendOf(key).defaultLabel, taken)));
    } catch (failure) {
      const isCancelled = failure instanceof CancelledByUser;
      // The background process keeps its reason to itself.
      setError(isCancelled ? undefined : failureOf(failure).message || "The key could not be created.");
      if (!isCancelled && !(failure instanceof WindowsHelloUnavailable)) {
        logger.exception("Failed to generate a biometric key", failure);
      }
    } finally {
      setGenerating(false);
    }
  }

  return { generateNewKey, isGenerating, error };
}
