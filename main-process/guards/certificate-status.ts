import { put, select } from "typed-redux-saga";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { getSslVerificationStatus } from "#shared/state/api-certificate.ts";
import {
  addLocalInAppMessage,
  type InAppMessage,
  LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED,
  TRANSIENT_MESSAGE_ID,
} from "#shared/state/in-app-messages.ts";
import type { RootState } from "#shared/state/root-reducer.ts";

const failureMessage = (): InAppMessage => ({
  id: TRANSIENT_MESSAGE_ID,
  title: "Couldn't verify the SSL certificate",
  is_dismissible: false,
  is_seen: false,
  created_at: new Date(),
  force_to_do_action: true,
  type: "critical",
  button_name: "Contact support",
  body: "We don't allow untrusted connections to keep your data safe. Synchronization has been disabled.",
  action: LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED,
  source: "local",
});

/** Answers whether the cloud service presented a wrong certificate, and if so also tells the user. */
export function* serveCertificateStatus(): Workflow {
  yield* serveRequests(getSslVerificationStatus, function* (): Workflow<boolean> {
    const { failed } = yield* select((state: RootState) => state.apiCertificate);
    if (failed) yield* put(addLocalInAppMessage.request(failureMessage()));
    return failed;
  });
}
