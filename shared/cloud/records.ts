import { z } from "zod";
import { SyncSetName } from "../records/set-names.ts";

export const serverId = z.int().positive();

export const emailAddress = z
  .string()
  .trim()
  .max(254, { abort: true })
  .regex(/^[^\s\p{Cc}@]+@[^\s\p{Cc}@]+$/u, { error: "Enter a valid email address." });

/** A list that may be very long. Its check ends at the first bad item: an issue for each would use up the memory. */
export const listOf = <Item extends z.ZodType>(item: Item) =>
  z.array(z.unknown()).transform((values, context) => {
    const items: z.output<Item>[] = [];
    for (const value of values) {
      const checked = item.safeParse(value);
      if (!checked.success) {
        const { message, path } = checked.error.issues[0]!;
        context.addIssue({ code: "custom", message, path: [items.length, ...path] });
        return z.NEVER;
      }
      items.push(checked.data);
    }
    return items;
  });

/** The device that a request comes from; a session lasts as long as the device is signed in. */
export const deviceRecord = z.object({
  token: z.string().min(1).max(200),
  app_version: z.string(),
  os_version: z.string(),
  name: z.string(),
  sub_name: z.string(),
  mobile_type: z.string(),
});
export type DeviceRecord = z.infer<typeof deviceRecord>;

/** The account with all of its data except the vault records. */
export const accountRecord = z.looseObject({
  account: z.looseObject({
    user_id: serverId,
    email: z.string().min(1),
    team: z.boolean().optional(),
    /** Whether a team's owner has refused the last request for access. */
    is_access_declined: z.boolean().optional(),
    two_factor_auth: z.boolean().optional(),
    feature_toggles: z.looseObject({ encryption_schema: z.enum(["v3", "v5"]).optional() }).nullish(),
    authorized_features: z.record(z.string(), z.unknown()).nullish(),
    has_sso: z.boolean().optional(),
    /** The base address of public Keyloom profiles. */
    keyloom_site: z
      .url({ protocol: /^https?$/ })
      .optional()
      .catch(undefined),
  }),
  team: z
    .looseObject({
      id: serverId.optional(),
      is_owner: z.boolean().optional(),
      owner_id: serverId.optional(),
      owner: z.string().optional(),
      team_permissions: z.array(z.unknown()).optional(),
    })
    .nullish(),
  hasAccessToSharedData: z.boolean().optional(),
  enterprise: z.object({ id: serverId, name: z.string() }).nullish(),
  onboardings: z
    .array(
      z.object({ type: z.string(), steps: z.array(z.object({ codename: z.string(), value: z.boolean() })) }),
    )
    .optional(),
});
export type AccountRecord = z.infer<typeof accountRecord>;

/** The account's keys, which the service cannot decrypt; empty strings while there are none. */
export const keyset = z.object({
  id: serverId.nullish(),
  public_key: z.string(),
  encrypted_private_key: z.string(),
  encrypted_personal_key: z.string(),
});
export const sealedPrivateKey = keyset.pick({ public_key: true, encrypted_private_key: true });

/** Base64 of exactly this many bytes. */
const bytes = (count: number) =>
  z.base64().refine((text) => text.replace(/=+$/, "").length === Math.ceil((count * 4) / 3), {
    error: `Must have ${count} bytes.`,
  });

/** Both salts are used for the account's older and newer keys, which need exactly this length. */
export const salts = z.object({ salt: bytes(8), hmac_salt: bytes(8) });
export type Salts = z.infer<typeof salts>;
export const srpSalt = bytes(16);
export const srpNumber = z.base64().max(512);

export const signInAnswer = z.object({
  credentials: salts.extend({ token: z.string().min(1), personal_keyset: keyset.partial().nullish() }),
  bulk_account: accountRecord,
});
export type SignInAnswer = z.infer<typeof signInAnswer>;

/** The settings that apply to all of a user's devices. */
export const userSettings = z.looseObject({
  updated_at: z.string(),
  synchronize_key: z.boolean().optional(),
  color_scheme: z.string().optional(),
});

const setNames = Object.values(SyncSetName);

function eachSet<Content extends z.ZodType>(content: Content) {
  return Object.fromEntries(setNames.map((name) => [name, listOf(content).optional()])) as {
    [Name in SyncSetName]: z.ZodOptional<ReturnType<typeof listOf<Content>>>;
  };
}

const idsBySet = z.object(eachSet(serverId));

/** What a device has changed since it last got the record. */
const pushedEdit = z.object({
  /** Drawn for this edit, so that the service knows it when it comes again. */
  mark: z.string().min(1).max(100),
  /** The mark of a new record that other devices of the user make, too, each with an edit of its own. */
  made_as: z.string().min(1).max(100).optional(),
  /** How long ago the user made it, in milliseconds: the device's clock may be wrong. */
  age: z.number().nonnegative(),
});

/** A record that the service knows has an `id`, a new one only the `local_id` of its device. */
const pushedRecord = z.looseObject({
  id: serverId.nullish(),
  local_id: serverId.nullish(),
  edit: pushedEdit.optional(),
  is_shared: z.boolean().nullish(),
  encrypted_with: z.int().nullish(),
});
export type PushedRecord = z.infer<typeof pushedRecord>;

export const pushBody = z.object({
  ...eachSet(pushedRecord),
  delete_sets: idsBySet.optional(),
  /** The device wants all changes since this time. */
  last_synced: z.string(),
  /** The mark of the last answer that the device has saved, or an empty text. */
  last_answer: z.string().max(100).optional(),
  /**
   * The device sends what the service seems to have lost. Records may now name what is not there: it may come with this
   * very push, from somebody else, or never.
   */
  names_lost: z.boolean().optional(),
});
export type PushBody = z.infer<typeof pushBody>;

const answeredRecord = z.looseObject({ id: serverId, local_id: serverId.nullish() });

export const syncAnswer = z.object({
  ...eachSet(answeredRecord),
  delete_sets: idsBySet.optional(),
  /** The older name of the same. */
  deleted_sets: idsBySet.optional(),
  /** Pushed records that have changed since the device last got them. It is to push its edits again, merged. */
  newer_sets: idsBySet.optional(),
  /** What to ask for changes since. It counts writes too, so it may be ahead of the clock. */
  now: z.string().optional(),
  /** The service's clock, in milliseconds. */
  time: z.number().optional(),
  /** The device is to send it back as `last_answer`. */
  mark: z.string().optional(),
  /**
   * The service was put back to an older state than the device has seen. The answer then holds all records, and nothing that
   * was pushed has been taken: the device is to merge its own records with these, and to send what the service lacks.
   */
  is_put_back: z.boolean().optional(),
});
export type SyncAnswer = z.infer<typeof syncAnswer>;

/** A personal record re-encrypted for a new password, with the SSH settings of a host or group embedded. */
export const resealedRecord = z.looseObject({
  id: serverId.nullish(),
  set_name: z.enum(setNames),
  ssh_config: z.looseObject({ id: serverId.nullish() }).nullish(),
});

const historyItem = z.looseObject({
  id: serverId.nullish(),
  local_id: serverId.nullish(),
  timestamp: z.string(),
  /** Encrypted. */
  command: z.string(),
  host: serverId.nullish(),
  encrypted_with: serverId.nullish(),
});

export const historyBody = z.object({
  historyconnection_set: listOf(historyItem),
  delete_historyconnection_set: listOf(serverId),
  history_last_id: z.int().nullable(),
  revision: z.unknown(),
});

export const historyAnswer = z.object({
  historyconnection_set: z.array(historyItem.extend({ id: serverId })),
  hostinteraction_set: z.array(z.object({ host: serverId, last_interacted_at: z.string() })),
  deleted_historyconnection_set: z.array(serverId),
  log_set: z.array(
    z.looseObject({ id: serverId, history_connection: serverId, bookmark_comment: z.string().nullish() }),
  ),
  deleted_log_set: z.array(serverId),
  device_set: z.array(z.looseObject({ id: serverId })),
  revision: z.unknown(),
  /** The device has seen a later state of the service, which was put back. What this answer lacks is lost there. */
  is_whole: z.boolean().optional(),
});

/** The encrypted comment of a bookmark. */
export const sealedComment = z.string().max(20_000);

const bookmark = z.object({ log_id: serverId, bookmark_comment: sealedComment });

export const bookmarksBody = z.object({
  create_and_update_bookmarks: listOf(bookmark),
  remove_bookmarks: listOf(serverId),
});
export const bookmarksAnswer = z.object({ create_and_update_bookmarks: z.array(bookmark).optional() });

export const userDevice = z.looseObject({ id: serverId, name: z.string(), mobile_type: z.string() });
