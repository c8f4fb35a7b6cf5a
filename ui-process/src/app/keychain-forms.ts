import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { flowForms } from "../connection-flow/flow-forms.ts";
import { keychainForms } from "../credentials/keychain-forms.ts";

/** Gives the connection flow and the credential fields the Keychain's forms, each loaded when it is first used. */
export function offerKeychainForms(): void {
  flowForms.NewKeyForm = loadOnFirstUse(
    async () => (await import("../keychain/keys/key-for-connection.tsx")).KeyForConnection,
  );
  keychainForms.KeysForm = loadOnFirstUse(
    async () => (await import("../keychain/keys/keys-form.tsx")).KeysForm,
  );
  keychainForms.KeySubForm = loadOnFirstUse(
    async () => (await import("../keychain/keys/key-sub-form.tsx")).KeySubForm,
  );
  keychainForms.IdentitySubForm = loadOnFirstUse(
    async () => (await import("../keychain/identities/identity-sub-form.tsx")).IdentitySubForm,
  );
  keychainForms.MultiKeyView = loadOnFirstUse(
    async () => (await import("../keychain/multikey/multi-key-view.tsx")).MultiKeyView,
  );
}
