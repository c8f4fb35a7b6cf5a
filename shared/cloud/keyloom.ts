import { z } from "zod";
import { listOf, serverId } from "./records.ts";

// What devices and the service exchange about Keyloom identities.

const NAME = "[a-z][a-z0-9._-]{2,31}";
const KEY_TYPE = "(ssh-ed25519|ssh-rsa|ecdsa-sha2-nistp256|sk-ecdsa-sha2-nistp256@openssh\\.com)";
const BASE64 = "[A-Za-z0-9+/]+={0,2}";
const MAX_LINE_LENGTH = 8000;
const MAX_KEYS_AT_ONCE = 8;
const MAX_SECURITY_KEYS_TAKEN_OVER = 100;

const line = (pattern: string, error: string) =>
  z
    .string()
    .max(MAX_LINE_LENGTH, { abort: true })
    .regex(new RegExp(`^${pattern}$`), { error });

const username = line(
  NAME,
  'Use 3 to 32 lowercase letters, digits, ".", "_" or "-", and start with a letter.',
);
/** These lines end up in `authorized_keys`, where an option or a second line would change who gets in, and how. */
const publicKey = line(`${KEY_TYPE} ${BASE64}( [ -~]*)?`, "A passkey is one public key, on one line.");
const certificate = line(`[\\w@.-]+ ${BASE64}`, "This is no certificate.");
/** An Ed25519 key, whose encoding has a fixed start and length. */
const caPublicKey = line(
  "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAI[A-P][A-Za-z0-9+/]{42}( [ -~]*)?",
  "The CA key is an Ed25519 key.",
);
const sealedText = z.string().min(1).max(MAX_LINE_LENGTH);
const passkeyType = z.enum(["ECDSA-SK", "ED25519", "ECDSA", "RSA"]);
const wizard = z.object({ wizard_id: z.string().max(100).optional() });
const fewOf = <Item extends z.ZodType>(item: Item, most = MAX_KEYS_AT_ONCE) =>
  z.array(z.unknown()).max(most, { abort: true }).pipe(listOf(item));

const newDeviceKey = z.object({
  public_key: publicKey,
  certificate,
  created_at: z.iso.datetime(),
  biometric_type: z.enum(["TOUCHID", "FACEID", "WINHELLO"]).nullish(),
});
export type NewDeviceKey = z.infer<typeof newDeviceKey>;

const newSecurityKey = z.object({
  label: z.string().max(200),
  public_key: publicKey,
  certificate,
  /** The key's private file, which holds the handle of the credential on the security key. */
  encrypted_metadata: sealedText,
});
export type NewSecurityKey = z.infer<typeof newSecurityKey>;

const encryptedCAKey = z.object({ ca_public_key: caPublicKey, ca_encrypted_private_key: sealedText });
export type EncryptedCAKey = z.infer<typeof encryptedCAKey>;

export const newIdentity = wizard.extend({
  username,
  ...encryptedCAKey.shape,
  default_passkey_type: passkeyType.exclude(["ECDSA-SK"]),
  /** Security keys that the device knows from an identity which has ended with the user's former account. */
  security_key_bound_keys: fewOf(newSecurityKey, MAX_SECURITY_KEYS_TAKEN_OVER).optional(),
});

export const identityChange = wizard
  .extend({ is_setup_completed: z.literal(true), default_passkey_type: passkeyType, ...encryptedCAKey.shape })
  .partial();

export const deviceKeys = wizard.extend({ device_bound_keys: fewOf(newDeviceKey) });

export const passkeysChange = wizard.extend({
  add: z.object({ security_key_bound_keys: fewOf(newSecurityKey).optional() }).optional(),
  /** The ids of passkeys on security keys. */
  remove: fewOf(serverId).optional(),
  security_token: z.string().optional(),
});
export type PasskeysChange = z.infer<typeof passkeysChange>;

const device = z.object({
  id: serverId,
  name: z.string(),
  mobile_type: z.string(),
  is_current_device: z.boolean(),
});
export type KeyloomDevice = z.infer<typeof device>;

export const identity = z.object({
  username,
  default_passkey_type: passkeyType,
  is_setup_completed: z.boolean(),
  sk_passkeys_enabled: z.boolean(),
  ca_public_key: caPublicKey,
  /** Empty after a recovery that has lost the account's keys. */
  ca_encrypted_private_key: z.string(),
  devices: z.array(device),
  device_bound_keys: z.array(newDeviceKey.extend({ id: serverId, device: z.object({ id: serverId }) })),
  security_key_bound_keys: z.array(newSecurityKey.extend({ id: serverId, created_at: z.iso.datetime() })),
});
export type KeyloomIdentity = z.infer<typeof identity>;

const publishedKey = z.object({
  public_key: line(`${KEY_TYPE} ${BASE64} #Keyloom - @${NAME}`, "This is no published passkey."),
});
/** The user pastes these into servers' files, so whatever is not a line as the service writes them is left out. */
const publishedKeys = z
  .array(z.unknown())
  .transform((keys) => keys.flatMap((key) => publishedKey.safeParse(key).data ?? []));

export const memberProfile = z.object({
  user_id: serverId,
  email: z.string(),
  full_name: z.string(),
  /** Null for a member without a Keyloom identity. */
  keyloom_id: z
    .object({ username, device_bound_keys: publishedKeys, security_key_bound_keys: publishedKeys })
    .nullable(),
});
export type MemberKeyloomProfile = z.infer<typeof memberProfile>;
