/*
 * Takes an enrolment from the security key to the upload. The state machine makes the key,
 * `publish` has the result certified and uploads it, and `publication` records how far that has
 * come, beside the machine's own state. The machine is built once, so its callbacks reach the
 * token, the username and `onEnd` through a ref that each render rewrites. `restart` clears both
 * halves, the publication and the machine.
 */
import { useMachine } from "@xstate/react";
import { useRef, useState } from "react";
import { useSelector } from "react-redux";
import { securityKeys } from "#page-bridge/security-keys.ts";
import { generateKeyloomPasskeyCertificate, uploadKeyloomFIDO2Passkey } from "#shared/actions/keyloom.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { appendKeyloomPasskeyComment } from "#shared/records/passkey-comment.ts";
import { attemptAsync } from "#shared/result.ts";
import { keyloomUsernameSelector } from "#shared/state/keyloom.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { Fido2Connection } from "../../keychain/fido/fido2-connection.ts";
import {
  createFIDO2KeygenStateMachine,
  type Fido2KeygenResult,
} from "../../keychain/fido/fido2-keygen-machine.ts";
import { useSecurityTokenState } from "./use-security-token-state.ts";

/** What has become of a key that the security key has made. */
type Publication = "certifying" | "uploading" | "uploaded" | "failed";

export type Enrolment = ReturnType<typeof useKeyloomFIDO2Enrolment>;

const freshContext = { autoSelectSingleDevice: true };

/** Makes a key on a security key, has it certified and uploads it. `onEnd` follows the last of these, or its failure. */
export function useKeyloomFIDO2Enrolment(onEnd: (isUploaded: boolean) => void) {
  const runner = useWorkflows();
  const token = useSecurityTokenState();
  const username = useSelector(keyloomUsernameSelector);
  const [publication, setPublication] = useState<Publication>();
  // Without this ref `publish` would keep the values of the first render, when the token may not
  // have been polled yet.
  const latest = useRef({ token, username, onEnd });
  latest.current = { token, username, onEnd };

  // The initialiser runs once per mount, so a new render neither replaces a machine in progress
  // nor makes a second connection.
  const [machine] = useState(() => {
    async function publish({ sshKey: { public_key, private_key: privateKey }, label }: Fido2KeygenResult) {
      setPublication("certifying");
      const { certificate } = await dispatchRequest(runner, generateKeyloomPasskeyCertificate, {
        publicKey: public_key,
      });
      // Read after the certificate has arrived, because the token can lapse during that request.
      // The throw ends in "failed" like any other error here.
      const securityToken = latest.current.token.value;
      if (!securityToken) throw new Error("Security token has expired");
      setPublication("uploading");
      const publicKey = appendKeyloomPasskeyComment(public_key, latest.current.username);
      await dispatchRequest(runner, uploadKeyloomFIDO2Passkey, {
        data: { label, publicKey, privateKey, certificate, securityToken },
      });
    }
    return createFIDO2KeygenStateMachine({
      fido2: new Fido2Connection(() => securityKeys.connect()),
      onCancel() {},
      async onKeygenResult(result) {
        // A throw in `publish` becomes `ok: false`, so `onEnd` runs either way. It comes after
        // `setPublication`, so a `restart` called from it has the last word.
        const { ok } = await attemptAsync(() => publish(result));
        setPublication(ok ? "uploaded" : "failed");
        latest.current.onEnd(ok);
      },
    });
  });
  const [state, send] = useMachine(machine, { input: freshContext });

  return {
    state,
    send,
    token,
    publication,
    restart(): void {
      setPublication(undefined);
      send({ type: "RESET", data: freshContext });
    },
  };
}
