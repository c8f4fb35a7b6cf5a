import { z } from "zod";
import { sealedComment, serverId } from "./records.ts";

/** A session log travels in parts of this size; only the last one is shorter. */
export const LOG_PART_BYTES = 8 * 1024 * 1024;
const MOST_PARTS = 10_000;

/** The header in which the PUT of a part repeats its checksum. */
export const CHECKSUM_HEADER = "x-amz-checksum-sha256";

/** SHA-256, in base64. */
const checksum = z.base64().length(44);
const address = z.url({ protocol: /^https?$/ });

const part = z.object({
  part_number: z.int().min(1).max(MOST_PARTS),
  size: z.int().min(1).max(LOG_PART_BYTES),
  checksum,
});
export type LogPart = z.infer<typeof part>;

const uploadedPart = part.extend({ e_tag: z.string().max(200) });
export type UploadedLogPart = z.infer<typeof uploadedPart>;

export const uploadStart = z.object({
  /** The server id of the history entry. */
  history_connection: serverId,
  size_in_bytes: z
    .int()
    .min(0)
    .max(MOST_PARTS * LOG_PART_BYTES),
  checksum,
  disconnected_at: z.string().regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/),
  bookmark_comment: sealedComment.optional(),
});

/** A session log as the service describes it. Its id is also that of its upload. */
export const logRecord = uploadStart.extend({ id: serverId, bookmark_comment: sealedComment.nullish() });
export type LogRecord = z.infer<typeof logRecord>;

export const partsToPresign = z.object({ id: serverId, presign_parts: z.array(part).min(1).max(100) });
export const presignedParts = z.object({ presigned: z.array(z.object({ url: address, checksum })).min(1) });

export const uploadCompletion = z.object({ id: serverId, parts: z.array(uploadedPart).max(MOST_PARTS) });
export const completedUpload = z.object({
  completed_log: logRecord,
  deleted_logs: z.array(z.looseObject({ id: serverId })),
});

export const logId = z.object({ id: serverId });
export const downloadAddress = z.object({ url: address });
