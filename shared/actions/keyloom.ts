import type { EncryptedCAKey, PasskeysChange } from "../cloud/keyloom.ts";
import type { KeyloomCombinedData, LocalPasskey } from "../records/keyloom-data.ts";
import type { PasskeyTypeName } from "../records/passkey-types.ts";
import { createRequest } from "./create-request.ts";

export interface CAKey {
  ca_public_key: string;
  ca_private_key: string;
}

interface NewFIDO2Passkey {
  securityToken: string;
  label: string;
  publicKey: string;
  privateKey: string;
  certificate: string;
}

/** Ties the requests of one run of a wizard together. */
type Wizard = { wizard_id: string };
type Stored = { data: KeyloomCombinedData };
type DevicePasskeys = { deviceBoundPasskeys: LocalPasskey[] };
type Uploaded = Stored & { generatedPasskeys: DevicePasskeys };

const request = <Payload = void, Result = Stored>(name: string) => createRequest<Payload, Result>(name);

export const fetchKeyloom = request<void, { needToGenerateCA: boolean }>("FETCH_KEYLOOM");
export const setupKeyloom = request<Wizard & { username: string }>("SETUP_KEYLOOM");
export const markKeyloomSetupAsCompleted = request<Wizard>("MARK_KEYLOOM_SETUP_AS_COMPLETED");
export const changeKeyloomDefaultPasskeysType = request<Wizard & { type: PasskeyTypeName }>(
  "CHANGE_KEYLOOM_DEFAULT_PASSKEYS_TYPE",
);
export const deleteKeyloom = request<{ password: string }, void>("DELETE_KEYLOOM");

export const generateKeyloomCAKey = request<void, CAKey>("GENERATE_KEYLOOM_CA_KEY");
export const encryptKeyloomCAKey = request<CAKey, EncryptedCAKey>("ENCRYPT_KEYLOOM_CA_KEY");
export const updateKeyloomCAKey = request<Wizard & { ca_key: EncryptedCAKey }>("UPDATE_KEYLOOM_CA_KEY");

/** Runs the next three in turn. The background does that, so that a window which closes cannot leave it half done. */
export const regenerateKeyloomPasskeys = request<Wizard, void>("REGENERATE_KEYLOOM_PASSKEYS");
export const generateKeyloomPasskeys = request<Wizard, Wizard & { data: LocalPasskey[] }>(
  "GENERATE_KEYLOOM_PASSKEYS",
);
export const uploadKeyloomPasskeys = request<Wizard & { data: DevicePasskeys }, Uploaded>(
  "UPLOAD_KEYLOOM_PASSKEYS",
);
export const storeKeyloomPasskeysLocally = request<Uploaded>("STORE_KEYLOOM_PASSKEYS_LOCALLY");
export const removeKeyloomLocalGeneratedPasskeys = request("REMOVE_KEYLOOM_LOCAL_GENERATED_PASSKEYS");

export const generateKeyloomPasskeyCertificate = request<{ publicKey: string }, { certificate: string }>(
  "GENERATE_KEYLOOM_PASSKEY_CERTIFICATE",
);
export const updateKeyloomPasskeys = request<{ data: PasskeysChange }>("UPDATE_KEYLOOM_PASSKEYS");
export const uploadKeyloomFIDO2Passkey = request<{ data: NewFIDO2Passkey }, void>(
  "UPLOAD_KEYLOOM_FIDO2_PASSKEY",
);
export const removeKeyloomSecurityKeyBoundPasskey = request<Wizard & { id: number }>(
  "REMOVE_KEYLOOM_SECURITY_KEY_BOUND_PASSKEY",
);
