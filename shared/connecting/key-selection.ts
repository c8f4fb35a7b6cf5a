/*
 * Decides which keys a login offers and in what order. `selectKeys` reads the Keyloom context and
 * hands over to one builder: the identity's own key without a mode, the selected security passkey
 * if there is one, otherwise the biometric or the ordinary passkeys. The builders turn records
 * into uniform `KeyEntry` objects and keep the passkeys beside them. The two lists may differ in
 * order and length, so they are matched by public key and not by index.
 */
import { logger } from "../logger/logger.ts";
import {
  HardwareKey,
  SECURE_ENCLAVE_STORAGE_NAME,
  WINDOWS_HELLO_STORAGE_NAME,
} from "../records/hardware-key.ts";
import type { KeyloomConnectionContext, PasskeyEntry } from "../records/keyloom-context.ts";
import type { MergedIdentity } from "../records/merged-identity.ts";
import { removeKeyloomPasskeyComment } from "../records/passkey-comment.ts";
import { fallbackDefaultKeyloomPasskeysType, type PasskeyRecord } from "../records/passkey-types.ts";
import type { SshKey } from "../records/ssh-key.ts";

/** A key that a login may use, and its state. */
export interface KeyEntry {
  /** The certificate, where the key has one. */
  publicKey: string;
  /** Empty when the platform holds the key. */
  privateKey: string;
  passphrase: string;
  hardwareKey?: HardwareKey;
  state: PasskeyEntry["state"];
}

export type KeyFlow =
  "regular" | "keyloom" | "keyloom-biometric" | "keyloom-fido2" | "keyloom-recovery-fido2";

/** Which keys one attempt offers, in this order, and the passkeys that they stand for. */
export interface KeySelection {
  /**
   * The pending value means that there is no key to offer until the user has picked a security
   * passkey.
   */
  flow: KeyFlow | "pending-security-passkey-selection";
  passkeys: PasskeyEntry[];
  securityPasskeys: PasskeyEntry[];
  shouldSkipSecurityPasskeys: boolean;
  value: KeyEntry[];
}

/** A passkey with its secrets, which only connections read. */
interface KeyloomPasskey extends PasskeyRecord {
  private_key?: string | null;
  credential_id?: string | null;
}

/** What an attempt logs in with: the identity's own key, or the passkeys of the identity service. */
export function selectKeys(
  identity: Pick<MergedIdentity, "ssh_key" | "hardware_key">,
  context: KeyloomConnectionContext,
): KeySelection {
  // The order of the checks matters: without a mode the passkeys are ignored, and a selected
  // security passkey overrides whatever the mode would offer.
  const { keyloomMode, securityPasskeys, shouldSkipSecurityPasskeys } = context;
  if (!keyloomMode) return makeRegularKeys(identity);
  if (context.selectedSecurityPasskey) {
    const selection = makeKeyloomRecoveryKeys(context);
    // Replaces the builder's own flow name, so "keyloom-recovery-fido2" is the result only when
    // the context asks for it.
    return { ...selection, flow: context.recoveryFlow ?? "keyloom-fido2" };
  }
  const selection = keyloomMode === "ECDSA-SK" ? makeKeyloomBiometricKeys(context) : makeKeyloomKeys(context);
  // Counts entries in any state, so passkeys that have already failed still prevent the pending
  // flow.
  const mustChoose =
    selection.value.length === 0 && securityPasskeys.length > 0 && !shouldSkipSecurityPasskeys;
  return mustChoose ? { ...selection, flow: "pending-security-passkey-selection" } : selection;
}

function makeKeyloomKeys(context: KeyloomConnectionContext): KeySelection {
  const { keyloomMode, defaultPasskeyType } = context;
  const preferredType =
    (keyloomMode === "default" ? defaultPasskeyType : keyloomMode) ?? fallbackDefaultKeyloomPasskeysType;
  // A passkey without `meta` is never preferred, so a mode that names a type leaves it out.
  const isPreferred = ({ meta }: PasskeyEntry) => meta?.type === preferredType;
  const passkeys =
    keyloomMode === "default" ? context.passkeys : context.passkeys.filter((entry) => isPreferred(entry));
  // In default mode the preferred type moves to the front and the order within each group stays:
  // with B preferred, A1, B1, A2 become B1, A1, A2. With mode B only B1 remains.
  const ordered = [...passkeys.filter(isPreferred), ...passkeys.filter((entry) => !isPreferred(entry))];
  return {
    flow: "keyloom",
    passkeys,
    securityPasskeys: context.securityPasskeys,
    shouldSkipSecurityPasskeys: context.shouldSkipSecurityPasskeys,
    value: ordered.map((entry) => passkeyEntry(entry)),
  };
}

function makeKeyloomBiometricKeys(context: KeyloomConnectionContext): KeySelection {
  // Passkeys without a biometric type are dropped from both lists.
  const passkeys = context.passkeys.filter(({ passkey }) => passkey.biometric_type);
  return {
    flow: "keyloom-biometric",
    passkeys,
    securityPasskeys: context.securityPasskeys,
    shouldSkipSecurityPasskeys: context.shouldSkipSecurityPasskeys,
    value: passkeys.map((entry) => passkeyEntry(entry)),
  };
}

/**
 * Offers just the selected passkey but returns all security passkeys beside it, so that another
 * can be chosen after a refusal. The entry starts as "to-use" whatever state the selected passkey
 * had, because a flow offers only keys in that state. Its `metadata` goes into `privateKey`, with
 * null becoming an empty string.
 */
function makeKeyloomRecoveryKeys(context: KeyloomConnectionContext): KeySelection {
  const selected = context.selectedSecurityPasskey;
  if (!selected) throw new Error("keyloom-recovery-fido2 flow requires selectedSecurityPasskey");
  return {
    flow: "keyloom-recovery-fido2",
    passkeys: context.securityPasskeys,
    securityPasskeys: context.securityPasskeys,
    shouldSkipSecurityPasskeys: context.shouldSkipSecurityPasskeys,
    value: [
      {
        publicKey: removeKeyloomPasskeyComment(selected.passkey.public_key),
        privateKey: String(selected.passkey.metadata ?? ""),
        passphrase: "",
        state: "to-use",
      },
    ],
  };
}

function makeRegularKeys({
  ssh_key,
  hardware_key,
}: Pick<MergedIdentity, "ssh_key" | "hardware_key">): KeySelection {
  // The SSH key wins when the identity has both. With neither, the list of keys is empty.
  const key = ssh_key ? sshKeyEntry(ssh_key) : hardware_key && hardwareKeyEntry(hardware_key);
  return {
    flow: "regular",
    passkeys: [],
    securityPasskeys: [],
    shouldSkipSecurityPasskeys: false,
    value: key ? [key] : [],
  };
}

export function sshKeyEntry({ private_key, passphrase, certificates }: SshKey): KeyEntry {
  // The last certificate in the list is used; a key without certificates gets an empty public key.
  const publicKey = certificates.at(-1)?.certificate ?? "";
  return { publicKey, privateKey: private_key, passphrase, state: "to-use" };
}

export function hardwareKeyEntry(hardwareKey: HardwareKey): KeyEntry {
  return { publicKey: hardwareKey.public_key, privateKey: "", passphrase: "", hardwareKey, state: "to-use" };
}

function passkeyEntry({ passkey, state }: PasskeyEntry): KeyEntry {
  const hardwareKey = hardwareKeyFromPasskey(passkey);
  // `state` follows the spread on purpose: it replaces the "to-use" from `hardwareKeyEntry`, so a
  // passkey that has failed is not offered again.
  if (hardwareKey) return { ...hardwareKeyEntry(hardwareKey), state };
  const { public_key, private_key } = passkey as KeyloomPasskey;
  return {
    publicKey: removeKeyloomPasskeyComment(public_key),
    privateKey: private_key ?? "",
    passphrase: "",
    state,
  };
}

/** The key behind a passkey that the device guards with a fingerprint or a face. */
function hardwareKeyFromPasskey(passkey: KeyloomPasskey): HardwareKey | undefined {
  const { biometric_type, credential_id } = passkey;
  // A missing biometric type is looked up as an empty string, finds no storage and is treated as
  // an ordinary passkey.
  const storage = { TOUCHID: SECURE_ENCLAVE_STORAGE_NAME, WINHELLO: WINDOWS_HELLO_STORAGE_NAME }[
    biometric_type ?? ""
  ];
  if (!storage) return undefined;
  if (biometric_type === "WINHELLO" && !credential_id?.trim()) {
    // Logged instead of thrown, so that one incomplete record does not stop the other passkeys
    // from being prepared.
    logger.exception(
      "Failed to build HardwareKey from Keyloom passkey",
      new Error("Windows Hello credential_id is missing"),
    );
    return undefined;
  }
  // Stored without its comment, because the flows later find the passkey by comparing it in this
  // form.
  const public_key = removeKeyloomPasskeyComment(passkey.public_key);
  return new HardwareKey({ public_key, credentialId: credential_id, storage });
}
