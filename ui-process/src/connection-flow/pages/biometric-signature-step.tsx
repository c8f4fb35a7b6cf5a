/*
 * Asks for one signature when the page mounts, and passes the result to onResolve or the failure
 * to onReject. The progress is kept in the "requestSignature" step values together with the
 * question's id, so a remounted page finds it and doesn't start again. The storage name decides
 * whether Windows Hello or the Secure Enclave signs. Only the Secure Enclave path hands out a
 * cancel function, which the page calls when the connection fails while the signature is pending.
 */
import { useEffect, useRef } from "react";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { securityKeys } from "#page-bridge/security-keys.ts";
import { SECURE_ENCLAVE_MODULE } from "#shared/channels.ts";
import type { SignatureOptions } from "#shared/connecting/connection-delegate.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { SECURE_ENCLAVE_STORAGE_NAME, WINDOWS_HELLO_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { isKeyloomFlow } from "../flow-steps.ts";
import type { SignatureState } from "../flow-steps-state.ts";
import type { FlowPageProps } from "../page-props.ts";
import { useStepValues } from "../use-step-values.ts";
import { KeyloomConnectionStep } from "./notice-pages.tsx";
import { WaitingPage } from "./page-layout.tsx";

interface BiometricSignatureStepProps extends FlowPageProps {
  publicKey: string;
  storage: string;
  credentialId: string;
  data: Uint8Array;
  options: SignatureOptions;
  onResolve: (signature: Uint8Array) => void;
  onReject: (error: unknown) => void;
}

/** Lets the user see the failure before the next page appears. */
const REJECTION_DELAY_MS = 250;

/** Signs with a key that this device guards with a fingerprint or a face. */
export function BiometricSignatureStep(props: BiometricSignatureStepProps) {
  const { questionId, connection, isConnectionError, onResolve, onReject, options, storage, onClose } = props;
  const [{ request: kept }, update] = useStepValues(connection.id, "requestSignature");
  // A login can ask for several signatures, one after the other.
  const request: SignatureState = kept?.questionId === questionId ? kept : { questionId };
  // The callbacks of a running signature belong to the first render. Through this ref they extend
  // the state of the latest render instead of overwriting it with an old one.
  const latest = useRef(request);
  latest.current = request;
  const change = (changes: Partial<SignatureState>) => update({ request: { ...latest.current, ...changes } });

  useEffect(() => {
    // A remounted page must not ask for another touch.
    if (latest.current.isSignatureRequested) return;
    change({ isSignatureRequested: true, state: "Generating" });
    // The cancel function arrives while the signature is still pending and is stored, so that the
    // effect below can find it, even after a remount.
    sign(props, (cancel) => change({ cancel })).then(
      (signature) => {
        change({ state: "Success" });
        onResolve(signature);
      },
      (error) => {
        change({ state: "Error" });
        setTimeout(() => onReject(error), REJECTION_DELAY_MS);
        // A cancelled request is still rejected above; it just isn't logged as a failure.
        if (failureOf(error).message !== "Cancelled") {
          logger.exception("Failed to sign with a biometric key", error);
        }
      },
    );
  }, []);
  useEffect(() => {
    const { isSignatureRequested, state, cancel } = latest.current;
    // Only a signature that is still pending can be cancelled; a finished one keeps its "Success"
    // or "Error".
    if (!isConnectionError || !isSignatureRequested || state !== "Generating") return;
    // Without a cancel function, as with Windows Hello, the whole chain is skipped and the state
    // stays "Generating".
    void cancel?.().then((isCancelled) => {
      if (isCancelled) change({ state: "Cancelled", cancel: undefined });
    });
  }, [isConnectionError]);

  // The options only choose what is shown; the effects above have signed or cancelled in the same
  // way for both pages.
  if (isKeyloomFlow(options)) return <KeyloomConnectionStep key="KeyloomConnectionStep" onClose={onClose} />;
  return <WaitingPage text={`Confirm with ${storage} to log in.`} onClose={onClose} />;
}

async function sign(
  { storage, credentialId, data, publicKey, connection }: BiometricSignatureStepProps,
  onStarted: (cancel: () => Promise<boolean>) => void,
): Promise<Uint8Array> {
  if (storage === WINDOWS_HELLO_STORAGE_NAME) {
    if (!credentialId?.trim())
      throw new Error("Credential ID must be provided for Windows Hello sign request.");
    return securityKeys.windowsHelloSign(data, credentialId, {
      id: connection.id,
      name: connection.displayLabel,
    });
  }
  if (storage !== SECURE_ENCLAVE_STORAGE_NAME) throw new Error("Not implemented");
  const secureEnclave = new SepKeyService(loadFromBridge(SECURE_ENCLAVE_MODULE));
  if (!(await secureEnclave.isAvailable("SHALLOW_CHECK"))) throw new Error("Secure Enclave is not available");
  const { promise, cancel } = secureEnclave.signData(data, publicKey);
  // Has to come before the promise is returned: the caller hears of that promise only when it
  // settles, which is too late to cancel.
  onStarted(cancel);
  return promise;
}
