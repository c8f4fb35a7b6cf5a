import { buffers } from "redux-saga";
import { actionChannel, take } from "typed-redux-saga";
import { signedIn } from "#shared/actions/account.ts";
import { fetchKeyloom } from "#shared/actions/keyloom.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { noticeOf } from "../realtime/watch-realtime.ts";
import type { Enclave } from "./hardware-passkeys.ts";
import { serveIdentityRequests } from "./identity-requests.ts";
import { watchKeyloomSetupFailures } from "./keyloom-analytics.ts";
import { KeyloomSync } from "./keyloom-sync.ts";
import { offerDeviceSetup } from "./offer-device-setup.ts";
import { serveDevicePasskeyRequests, serveSecurityKeyRequests } from "./passkey-requests.ts";
import { serveVaultProfileRequests } from "./vault-profile-requests.ts";

/** Answers what windows ask of Keyloom, and keeps this device in step with the user's identity. */
export function* watchKeyloom(facade: ApiFacade, enclave: Enclave): Workflow {
  const parts = { facade, enclave, calls: new KeyloomSync(facade) };
  yield* serveIdentityRequests(parts);
  yield* serveDevicePasskeyRequests(parts);
  yield* serveSecurityKeyRequests(parts);
  yield* serveVaultProfileRequests(facade.api);
  yield* watchKeyloomSetupFailures();
  yield* offerDeviceSetup();

  // All that comes during a fetch makes one more.
  const reasons = yield* actionChannel([signedIn.match, noticeOf("keyloom")], buffers.sliding(1));
  while (true) {
    yield* take(reasons);
    yield* attemptRequest(fetchKeyloom, undefined);
  }
}
