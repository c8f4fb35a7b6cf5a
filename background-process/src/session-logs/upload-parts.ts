/*
 * Sends the start of a log file to storage in numbered parts, with a few workers running side by
 * side. Each worker takes the next index, reads that slice into its own buffer, gets a presigned
 * URL for the slice's checksum and PUTs the bytes there. The workers share the counter, the list
 * of results and the list of errors, and after an error none of them takes another part.
 */
import { createHash } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import { text } from "node:stream/consumers";
import { CHECKSUM_HEADER, LOG_PART_BYTES, type UploadedLogPart } from "#shared/cloud/logs.ts";
import { HttpError } from "#shared/errors.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import { isSuccess } from "../api/send-request.ts";

const PARTS_AT_A_TIME = 3;

type Api = Pick<CloudApi, "presignLogParts" | "openPresigned">;

/** Uploads the first `size` bytes of a file. A part is read only when it can be sent, so a large log needs no more memory. */
export async function uploadParts(api: Api, uploadId: number, path: string, size: number) {
  await using file = await open(path).catch(failToRead);
  // A size of 2.5 parts gives 3, the last one half full. A size of 0 gives no parts, no workers
  // and an empty result.
  const count = Math.ceil(size / LOG_PART_BYTES);
  const parts: UploadedLogPart[] = [];
  const errors: unknown[] = [];
  let next = 0;

  const work = async () => {
    const buffer = Buffer.allocUnsafe(Math.min(size, LOG_PART_BYTES));
    while (next < count && errors.length === 0) {
      // Nothing is awaited between the check and this step, so two workers cannot take the same
      // index.
      const index = next++;
      try {
        const start = index * LOG_PART_BYTES;
        const bytes = buffer.subarray(0, Math.min(LOG_PART_BYTES, size - start));
        await fill(bytes, file, start).catch(failToRead);
        // Part numbers start at 1. Storing by index keeps the file's order, whichever part
        // finishes first.
        parts[index] = await uploadPart(api, uploadId, index + 1, bytes);
      } catch (error) {
        // Kept instead of thrown, so that `Promise.all` waits for the other workers and the file
        // is not closed while they still read it.
        errors.push(error);
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(count, PARTS_AT_A_TIME) }, work));
  if (errors.length > 0) throw errors[0];
  return parts;
}

async function fill(bytes: Buffer, file: FileHandle, start: number): Promise<void> {
  const { bytesRead } = await file.read(bytes, 0, bytes.length, start);
  // The buffer is reused, so after a short read its tail would still hold bytes of an earlier
  // part.
  if (bytesRead < bytes.length) throw new Error("The file has become shorter.");
}

function failToRead({ message }: Error): never {
  // `uploadLogs` takes a 404 as a reason to sync, and its `isOwnFailure` looks for a message that
  // starts with "Failed to upload".
  throw new HttpError({ status: 404, statusText: `Failed to upload chunks: ${message}` });
}

async function uploadPart(
  api: Api,
  id: number,
  part_number: number,
  bytes: Buffer,
): Promise<UploadedLogPart> {
  const checksum = createHash("sha256").update(bytes).digest("base64");
  const part = { part_number, size: bytes.length, checksum };
  const { presigned } = await api.presignLogParts(id, [part]);
  const { url, checksum: signedChecksum } = presigned[0]!;
  const headers = { [CHECKSUM_HEADER]: signedChecksum };
  const response = await api.openPresigned({ url, method: "PUT", headers, body: bytes });
  const body = await text(response).catch(() => "Could not read response body");
  const { statusCode: status = 0, statusMessage } = response;
  if (!isSuccess(status)) {
    throw new HttpError({ status, statusText: `AWS S3 upload failed: ${statusMessage}. Response: ${body}` });
  }
  const { etag } = response.headers;
  if (!etag) {
    throw new HttpError({ status: 404, statusText: "Failed to upload part: missing ETag in response" });
  }
  return { ...part, e_tag: etag };
}
