import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { PushBody } from "#shared/cloud/records.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../../background-process/src/api/test-cloud.ts";
import { signUp } from "../test-client.ts";

const EPOCH = "1970-01-01T00:00:00";
/** Whoever asks for changes since then gets no records back, so that only the push itself takes time. */
const FUTURE = "2080-01-01T00:00:00";

async function startPushing(t: TestContext) {
  const service = await startTestCloud(t);
  const [user, other] = [await signUp(service), await signUp(service)];
  const push = ({ api }: typeof user, changes: Omit<PushBody, "last_synced">, last_synced = EPOCH) =>
    api.sync({ ...changes, last_synced });
  return { user, other, push };
}

/** In milliseconds of this process, which a busy machine doesn't prolong. */
async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}

test("a small push that names one huge record again and again costs little more than one that names it once", async (t) => {
  const { user, other, push } = await startPushing(t);
  const [hidden] = (await push(other, { group_set: [{ local_id: 1 }] })).group_set!;
  const edit = { mark: "first", age: 0 };
  const label = "x".repeat(5_000_000);
  const [huge] = (await push(user, { host_set: [{ local_id: 1, label, edit }] })).host_set!;
  // It waits for a group that its sender can't read, so the huge one stays as it is.
  const record = { id: huge!.id, updated_at: "2090-01-01T00:00:00", group: hidden!.id };
  const timeFor = (count: number) =>
    timeOf(() => push(user, { host_set: Array(count).fill(record), names_lost: true }, FUTURE));
  const once = await timeFor(1);
  const often = await timeFor(300);
  assert.ok(often < 20 * once, `${once} ms for one, ${often} ms for 300`);
});

test("many new records with one mark cost little more when they come again, or in another set", async (t) => {
  const { user, push } = await startPushing(t);
  const edit = { mark: "the same", age: 0 };
  const records = Array.from({ length: 10_000 }, (_, index) => ({ local_id: index + 1, edit }));
  const timeFor = (set: "group_set" | "tag_set") => timeOf(() => push(user, { [set]: records }, FUTURE));
  const first = await timeFor("group_set");
  const again = await timeFor("group_set");
  const elsewhere = await timeFor("tag_set");
  assert.ok(
    Math.max(again, elsewhere) < 10 * first,
    `${first} ms at first, then ${again} and ${elsewhere} ms`,
  );
});

test("a push of many records that name what the service has lost needs little memory", async (t) => {
  const script = join(import.meta.dirname, "../main.ts");
  const service = fork(script, ["--data", temporaryFolder(t)], { execArgv: ["--max-old-space-size=150"] });
  t.after(() => service.kill());
  const [{ address }] = await once(service, "message");
  const { api } = await signUp({ address });
  const host_set = Array.from({ length: 66_000 }, (_, index) => ({ local_id: index + 1, group: 1 }));
  await api.sync({ host_set, names_lost: true, last_synced: FUTURE });
});
