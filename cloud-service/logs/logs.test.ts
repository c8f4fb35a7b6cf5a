import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { LOG_PART_BYTES } from "#shared/cloud/logs.ts";
import { checksumOf, filesIn } from "#testing/session-logs.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { followLatestLink, startTeam, type Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import type { CloudApi } from "../../background-process/src/api/cloud-api.ts";
import { startTestCloud } from "../../background-process/src/api/test-cloud.ts";
import type { HistoryItem } from "../../background-process/src/history/history-wire.ts";
import { openDatabaseIn } from "../database.ts";
import { signUp } from "../test-client.ts";

const TIME = "2024-05-01T12:00:00";
let itemCount = 0;

const statusOf = (answer: Promise<unknown>): Promise<number> =>
  answer.then(
    () => 200,
    (error) => error.status,
  );

const pull = (api: CloudApi, revision: unknown = null, changes: object = {}) =>
  api.syncHistory({
    historyconnection_set: [],
    delete_historyconnection_set: [],
    history_last_id: null,
    revision,
    ...changes,
  });

async function addItem(
  api: CloudApi,
  fields: Partial<HistoryItem> & { actor_id?: number } = {},
): Promise<number> {
  const local_id = ++itemCount;
  const item = { local_id, timestamp: TIME, command: "sealed", ...fields };
  const answer = await pull(api, null, { historyconnection_set: [item] });
  return answer.historyconnection_set.find((each) => each.local_id === local_id)!.id;
}

const start = (api: CloudApi, history_connection: number, bytes: Buffer) =>
  api.startLogUpload({
    history_connection,
    size_in_bytes: bytes.length,
    checksum: checksumOf(bytes),
    disconnected_at: TIME,
  });

async function presign(api: CloudApi, id: number, bytes: Buffer, part_number = 1) {
  const part = { part_number, size: bytes.length, checksum: checksumOf(bytes) };
  return { part, url: (await api.presignLogParts(id, [part])).presigned[0]!.url };
}

const put = (url: string | URL, bytes: Buffer) => fetch(url, { method: "PUT", body: new Uint8Array(bytes) });

async function putPart(api: CloudApi, id: number, bytes: Buffer, number = 1) {
  const { part, url } = await presign(api, id, bytes, number);
  return { ...part, e_tag: (await put(url, bytes)).headers.get("etag")! };
}

async function addLog(api: CloudApi, encrypted_with: number | null = null) {
  const bytes = randomBytes(100);
  const itemId = await addItem(api, { encrypted_with });
  const { id } = await start(api, itemId, bytes);
  const parts = [await putPart(api, id, bytes)];
  await api.completeLogUpload(id, parts);
  return { itemId, id, bytes, parts };
}

const download = async (api: CloudApi, id: number) =>
  Buffer.from(await (await fetch((await api.getLogDownloadUrl(id)).url)).arrayBuffer());

const comment = (api: CloudApi, log_id: number, bookmark_comment = "sealed") =>
  api.updateLogBookmarks({
    create_and_update_bookmarks: [{ log_id, bookmark_comment }],
    remove_bookmarks: [],
  });

test("the rights to a vault's history and logs", async (t) => {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const storedFiles = () => filesIn(join(folder, "cloud/logs")).length;
  const { owner, add } = await startTeam(t, service);
  const [maker, editor, viewer, outsider] = [
    await add("maker"),
    await add("ed"),
    await add("vi"),
    await add("out"),
  ];
  await owner.createVault(
    "Ops",
    [owner, "Editor"],
    [maker, "Member"],
    [editor, "Editor"],
    [viewer, "Member"],
  );
  const { id: vaultId, encryptionKeyId: keyId } = owner.vault("Ops");
  const apiOf = ({ facade }: Teammate) => facade.api;
  const setLogs = (api: CloudApi, enabled: boolean) =>
    api.updateVault(vaultId!, { session_logs_settings: { enabled } });
  const log = await addLog(apiOf(maker), keyId);
  const personal = await addLog(apiOf(maker));

  await t.test("a team that requires a second factor gives its logs only with one", async () => {
    const requireFactor = (two_factor_auth: boolean) => apiOf(owner).modifyTeam({ two_factor_auth });
    const status = () => statusOf(apiOf(viewer).getLogDownloadUrl(log.id));
    await requireFactor(true);
    assert.equal(await status(), 403);
    await requireFactor(false);
    assert.equal(await status(), 200);
  });

  await t.test("each role may do what is its own, and no more", async () => {
    const expected: [Teammate, object][] = [
      [
        maker,
        {
          lists: true,
          download: 200,
          comment: 200,
          remove: 200,
          upload: [200, 200, 200],
          add: 200,
          setting: 403,
        },
      ],
      [
        viewer,
        {
          lists: true,
          download: 200,
          comment: 403,
          remove: 403,
          upload: [403, 403, 403],
          add: 200,
          setting: 403,
        },
      ],
      [
        outsider,
        {
          lists: false,
          download: 404,
          comment: 404,
          remove: 404,
          upload: [404, 404, 404],
          add: 403,
          setting: 404,
        },
      ],
      [
        editor,
        {
          lists: true,
          download: 200,
          comment: 200,
          remove: 200,
          upload: [403, 403, 403],
          add: 200,
          setting: 200,
        },
      ],
    ];
    const other = await addLog(apiOf(owner), owner.vault("Team").encryptionKeyId);
    for (const [teammate, rights] of expected) {
      const api = apiOf(teammate);
      await pull(api, null, { delete_historyconnection_set: [other.itemId] });
      const { historyconnection_set: items, log_set } = await pull(api);
      const lists = items.some(({ id }) => id === log.itemId);
      assert.equal(
        log_set.some(({ id }) => id === log.id),
        lists,
      );
      assert.ok(
        log_set.some(({ id }) => id === other.id),
        "Only its maker deletes an item.",
      );
      assert.equal(
        log_set.some(({ id }) => id === personal.id),
        teammate === maker,
      );
      assert.equal(await statusOf(download(api, personal.id)), teammate === maker ? 200 : 404);
      const found = {
        lists,
        download: await statusOf(download(api, log.id)),
        comment: await statusOf(comment(api, log.id)),
        remove: await statusOf(
          api.updateLogBookmarks({ create_and_update_bookmarks: [], remove_bookmarks: [log.id] }),
        ),
        upload: [
          await statusOf(start(api, log.itemId, log.bytes)),
          await statusOf(presign(api, log.id, log.bytes)),
          await statusOf(api.completeLogUpload(log.id, log.parts)),
        ],
        add: await statusOf(addItem(api, { encrypted_with: keyId })),
        setting: await statusOf(setLogs(api, false)),
      };
      assert.deepEqual(found, rights, teammate.email);
    }
  });

  await t.test("turning logs off has deleted those of that vault alone, and refuses new ones", async () => {
    const { log_set, deleted_log_set, historyconnection_set } = await pull(apiOf(maker));
    assert.deepEqual([log_set.length, deleted_log_set], [2, [log.id]]);
    assert.ok(historyconnection_set.some(({ id }) => id === log.itemId));
    await untilEqual(storedFiles, 2);
    assert.equal(await statusOf(download(apiOf(maker), log.id)), 404);
    assert.equal(await statusOf(start(apiOf(maker), log.itemId, log.bytes)), 409);
    assert.equal(await statusOf(start(apiOf(viewer), log.itemId, log.bytes)), 403);
    await setLogs(apiOf(editor), true);
  });

  await t.test("an item names its real maker, and the device with its address", async () => {
    const id = await addItem(apiOf(viewer), { encrypted_with: keyId, actor_id: owner.userId });
    const { historyconnection_set, device_set } = await pull(apiOf(editor));
    const { actor_id, device, local_id } = historyconnection_set.find((item) => item.id === id)!;
    assert.deepEqual([actor_id, local_id], [viewer.userId, undefined]);
    const described = device_set.find((each) => each.id === Object(device).id);
    assert.deepEqual(Object.keys(described!), ["id", "name", "ip_address"]);
    assert.equal(Object(described).ip_address, "127.0.0.1");
  });

  await t.test(
    "whoever gains a vault gets its earlier items, and whoever loses it gets them as deleted",
    async () => {
      const { itemId, id } = await addLog(apiOf(maker), keyId);
      const api = apiOf(outsider);
      const before = await pull(api);
      await owner.setRole("Ops", outsider, "Member");
      const gained = await pull(api, before.revision);
      assert.ok(gained.historyconnection_set.some((item) => item.id === itemId));
      assert.deepEqual(
        gained.log_set.map((each) => each.id),
        [id],
      );
      await owner.setRole("Ops", outsider, null);
      const lost = await pull(api, gained.revision);
      assert.deepEqual(
        lost.deleted_historyconnection_set.sort(),
        gained.historyconnection_set.map((item) => item.id).sort(),
      );
      assert.deepEqual((await pull(api, lost.revision)).deleted_historyconnection_set, []);
    },
  );

  await t.test(
    "a deleted item or vault takes its files along, and the readers are told; an account takes only its own",
    async () => {
      const api = apiOf(viewer);
      const [first, second] = [await addLog(apiOf(editor), keyId), await addLog(apiOf(maker), keyId)];
      const { revision } = await pull(api);
      const deleted = async () => (await pull(api, revision)).deleted_historyconnection_set;
      await untilEqual(storedFiles, 5);

      await pull(apiOf(editor), null, { delete_historyconnection_set: [first.itemId] });
      assert.deepEqual(await deleted(), [first.itemId]);
      await untilEqual(storedFiles, 4);

      await apiOf(maker).resetPassword(maker.email);
      await followLatestLink(service, maker.email);
      await untilEqual(storedFiles, 3);
      assert.deepEqual(await deleted(), [first.itemId]);
      const item = (await pull(api)).historyconnection_set.find(({ id }) => id === second.itemId);
      assert.equal(item?.actor_id, maker.userId);
      assert.ok((await download(api, second.id)).equals(second.bytes));

      await apiOf(owner).deleteVault(vaultId!);
      assert.ok((await deleted()).includes(second.itemId));
      await untilEqual(storedFiles, 1);
    },
  );

  await t.test("the team's owner, too, loses the logs of a vault by leaving it", async () => {
    await owner.createVault("Left", [owner, "Editor"], [editor, "Editor"]);
    const { id } = await addLog(apiOf(editor), owner.vault("Left").encryptionKeyId);
    const askForLog = async () => [
      await statusOf(download(apiOf(owner), id)),
      await statusOf(comment(apiOf(owner), id)),
    ];
    assert.deepEqual(await askForLog(), [200, 200]);
    await owner.setRole("Left", owner, null);
    assert.deepEqual(await askForLog(), [404, 404]);
  });
});

test("the store of logs", async (t) => {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const storedFiles = () => filesIn(join(folder, "cloud/logs")).length;
  const { api } = await signUp(service);
  const bytes = randomBytes(LOG_PART_BYTES + 1000);
  const [head, tail] = [bytes.subarray(0, LOG_PART_BYTES), bytes.subarray(LOG_PART_BYTES)];
  const itemId = await addItem(api);
  const started = await start(api, itemId, bytes);
  const { id } = started;

  await t.test("an altered or expired address is refused, and so are other bytes", async (t) => {
    const { url } = await presign(api, id, tail, 2);
    const altered = (name: string, value: string) => {
      const address = new URL(url);
      address.searchParams.set(name, value);
      return address;
    };
    const other = randomBytes(tail.length);
    const refused: [string | URL, Buffer, number][] = [
      [url.replace(`/${id}/2?`, `/${id}/1?`), tail, 403],
      [url.replace(`/${id}/2?`, `/${id + 1}/2?`), tail, 403],
      [altered("size", "1001"), tail, 403],
      [altered("checksum", checksumOf(other)), other, 403],
      [altered("expires", String(Date.now() + 1e9)), tail, 403],
      [altered("signature", ""), tail, 403],
      [url, other, 400],
      [url, tail.subarray(1), 400],
      [url, head, 400],
    ];
    for (const [address, body, status] of refused) assert.equal((await put(address, body)).status, status);
    assert.equal((await fetch(url)).status, 404);
    assert.equal(await statusOf(presign(api, id, tail, 3)), 400);
    const later = Date.now() + 15 * 60 * 1000 + 1;
    t.mock.method(Date, "now", () => later);
    assert.equal((await put(url, tail)).status, 403);
    assert.equal(storedFiles(), 0);
  });

  await t.test(
    "a log appears only when its parts make it up, and repeated calls get the same answer",
    async () => {
      const first = await putPart(api, id, head, 1);
      assert.equal(await statusOf(api.completeLogUpload(id, [first])), 400);
      const wrong = await putPart(api, id, randomBytes(tail.length), 2);
      assert.equal(await statusOf(api.completeLogUpload(id, [first, wrong])), 400);
      assert.deepEqual((await pull(api)).log_set, []);
      assert.equal(await statusOf(download(api, id)), 404);

      assert.deepEqual(await start(api, itemId, bytes), started);
      const parts = [first, await putPart(api, id, tail, 2)];
      const completed = await api.completeLogUpload(id, parts);
      assert.deepEqual(await start(api, itemId, bytes), started);
      assert.deepEqual(await putPart(api, id, tail, 2), parts[1]);
      assert.equal(
        (await put((await presign(api, id, head.subarray(1), 2)).url, head.subarray(1))).status,
        400,
      );
      assert.deepEqual(await api.completeLogUpload(id, parts), completed);
      assert.deepEqual((await pull(api)).log_set, [completed.completed_log]);
      assert.ok((await download(api, id)).equals(bytes));
      await untilEqual(storedFiles, 2);
    },
  );

  await t.test("a start with another checksum begins anew, and a day later its parts are gone", async () => {
    assert.equal((await start(api, itemId, tail)).id, id);
    await untilEqual(storedFiles, 0);
    await putPart(api, id, tail);
    await addLog(api);
    await service.close();
    const database = openDatabaseIn(join(folder, "cloud"));
    database.run("UPDATE logs SET started_at = started_at - 25 * 60 * 60 * 1000");
    database.close();
    writeFileSync(join(folder, "cloud/logs/half-received"), "");
    await startTestCloud(t, folder);
    assert.equal(storedFiles(), 1);
  });
});
