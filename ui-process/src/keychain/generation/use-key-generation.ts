/*
 * Holds the choices for a key that is about to be generated and runs the generation. The options
 * live in local state, while label and vault come from the entity form passed in; generateNewKey
 * joins both into one request. A status of idle, generating or failed drives the flags handed to
 * the view. On success the stored key is passed to onKeyGenerated, and after a failure another
 * attempt can be started.
 */
import { useState } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { generateKey } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { PreviewKey } from "#shared/records/preview-key.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { attemptAsync } from "#shared/result.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { EntityForm } from "../../forms/index.ts";
import { useIsMounted } from "../parts/use-is-mounted.ts";
import {
  checkRounds,
  defaultKeyGenerationValues,
  type GenerationOptions,
  getUniqueKeyLabel,
  KEY_TYPE_CONFIG,
  passphraseToStore,
  toKeygenOptions,
} from "./generation-options.ts";

export type KeyGeneration = ReturnType<typeof useKeyGeneration>;

/** The choices for a new key and its generation. The form holds its label and its vault. */
export function useKeyGeneration(form: EntityForm<PreviewKey>, onKeyGenerated: (key: SshKey) => void) {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const [options, setOptions] = useState(defaultKeyGenerationValues);
  const [status, setStatus] = useState<"idle" | "generating" | "failed">("idle");
  const isMounted = useIsMounted();
  // Rounds are checked for ED25519 alone: an error left in that field does not block the
  // generation of another key type.
  const isValid = options.keyName !== "ED25519" || !checkRounds(options.encryptionOptions).error;

  async function generateNewKey(): Promise<void> {
    // Ignores a second call while a key is being generated, which would otherwise send another
    // request.
    if (!isValid || status === "generating") return;
    setStatus("generating");
    // An empty label is replaced by one made from the key type and the state at this moment, so
    // labels added since the last render are taken into account.
    const entity = new SshKey({
      ...form.editableEntity,
      label: form.editableEntity.label || getUniqueKeyLabel(store.getState(), options.keyName),
      passphrase: passphraseToStore(options.encryptionOptions),
    });
    const saved = await attemptAsync(() =>
      dispatchRequest(runner, generateKey, { keygenOptions: toKeygenOptions(options), entity }),
    );
    // Set on both outcomes before the early return, so that a failure also ends the busy state.
    setStatus(saved.ok ? "idle" : "failed");
    if (!saved.ok) return;
    store.dispatch(analytics("keychainItemCreated", { source: "Generated", type: "SSH Key" }));
    // The key has been stored by now even if the view is gone; only the callback is skipped.
    if (isMounted()) onKeyGenerated(new SshKey(saved.value));
  }

  return {
    form,
    options,
    isValid,
    isGenerating: status === "generating",
    hasFailed: status === "failed",
    generateNewKey,
    changeOptions(changes: Partial<GenerationOptions>): void {
      // Builds on the options of the current render, so changes that belong together should be
      // passed in one call.
      setOptions({ ...options, ...changes });
      if (changes.keyName) void form.updateForm({ typeName: KEY_TYPE_CONFIG[changes.keyName].displayName });
    },
  };
}
