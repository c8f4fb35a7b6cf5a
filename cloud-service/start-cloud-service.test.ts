/*
 * Checks that a public address with a trailing slash yields mailed links and upload addresses with
 * single slashes, by going through a password reset and the start of a log upload.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { checksumOf } from "#testing/session-logs.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startCloudService } from "./start-cloud-service.ts";
import { signUp } from "./test-client.ts";

test("mailed links and upload addresses are whole where the public address ends in a slash", async (t) => {
  const service = await startCloudService({
    folder: temporaryFolder(t),
    publicAddress: "https://cloud.example/",
  });
  t.after(() => service.close());
  const { api, email } = await signUp(service);
  await api.resetPassword(email);
  assert.match(service.readMails()[0]!.link!, /^https:\/\/cloud\.example\/mail\/\w/);

  const timestamp = "2024-05-01T12:00:00";
  // The upload below has to name a history entry by its id, so one is synced first.
  const { historyconnection_set } = await api.syncHistory({
    historyconnection_set: [{ timestamp, command: "sealed" }] as never,
    delete_historyconnection_set: [],
    history_last_id: null,
    revision: null,
  });
  // "log" is three bytes long, which is the size given for both the whole upload and its single
  // part.
  const checksum = checksumOf(Buffer.from("log"));
  const { id } = await api.startLogUpload({
    history_connection: historyconnection_set[0]!.id,
    size_in_bytes: 3,
    checksum,
    disconnected_at: timestamp,
  });
  const { presigned } = await api.presignLogParts(id, [{ part_number: 1, size: 3, checksum }]);
  assert.match(presigned[0]!.url, /^https:\/\/cloud\.example\/logs\/\d/);
});
