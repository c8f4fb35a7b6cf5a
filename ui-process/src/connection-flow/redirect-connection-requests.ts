import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { extendDelegate } from "#shared/connecting/connection-delegates.ts";

/** For attempts that must not ask the user: a question is only reported, never shown. */
export function redirectConnectionRequests(
  delegate: ConnectionDelegate,
  onRequest: () => void,
): ConnectionDelegate {
  const redirect = () => onRequest();
  // The connecting code awaits these, so they have to be refused.
  const refuse = () => {
    onRequest();
    return Promise.reject(new Error("The connection needs the user"));
  };
  return extendDelegate(delegate, {
    requestAuthMethod: redirect,
    requestPassphrase: redirect,
    requestKeyboardInteractive: redirect,
    requestChooseKey: redirect,
    requestPIN: redirect,
    requestSKPresence: redirect,
    requestDiscoverableSKKeys: redirect,
    askUserNecessaryFields: refuse,
    requestSignature: refuse,
  });
}
