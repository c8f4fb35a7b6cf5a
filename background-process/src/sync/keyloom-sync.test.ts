import assert from "node:assert/strict";
import { test } from "node:test";
import { KeyloomSync } from "./keyloom-sync.ts";

test("the identity service's responses are stored before they are returned", async () => {
  const stored: object[] = [];
  const answer = { ca_public_key: "public", ca_private_key: "private", passkeys: ["new"] };
  const data = {
    syncDataFromRemote: async (record: object) => void stored.push(record),
    getCombinedData: async () => [...stored],
  };
  const client = { uploadKeyloomPasskeys: async () => answer, fetchKeyloom: () => Promise.reject("offline") };
  const keyloom = new KeyloomSync(client as never, data, async () => ({}) as never);
  assert.deepEqual(await keyloom.uploadKeyloomPasskeys({ account: {} }, ["new"]), {
    localData: [answer],
    decryptedCA: { ca_public_key: "public", ca_private_key: "private" },
  });
  await assert.rejects(keyloom.fetchKeyloom({ account: {} }), (reason) => reason === "offline");
  assert.equal(stored.length, 1);
});
