import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { deleteHostsAndGroups, saveHost } from "#shared/actions/entities.ts";
import { withFormEdit } from "#shared/actions/form-edit.ts";
import { Host } from "#shared/records/host.ts";
import { serveHostRequests } from "../hosts/host-requests.ts";
import { startRecordRequests } from "./test-requests.ts";

async function start(t: TestContext) {
  const background = await startRecordRequests(t, serveHostRequests);
  const saveFromForm = async (formId: string, base: Host, host: Host) =>
    new Host(await background.ask(withFormEdit(saveHost, { formId, base }), { host }));
  return { ...background, saveFromForm };
}

const blank = new Host({ ssh_config: {} });

test("a form's save keeps a change that it has not seen, and never brings a deleted record back", async (t) => {
  const { ask, store, saveFromForm } = await start(t);
  const base = await saveFromForm("one", blank, blank.clone({ address: "a" }));
  await saveFromForm("other", base, base.clone({ ssh_config: { ...base.ssh_config, port: 2203 } }));
  const saved = await saveFromForm("one", base, base.clone({ label: "web" }));
  assert.deepEqual([saved.label, saved.ssh_config?.port], ["web", 2203]);

  await ask(deleteHostsAndGroups, { hosts: [saved], groups: [] });
  await assert.rejects(saveFromForm("one", saved, saved.clone({ label: "late" })));
  assert.deepEqual(store.getHosts(), []);
});

test("two saves of one form without an id make one record, and those of two forms make two", async (t) => {
  const { store, saveFromForm } = await start(t);
  const first = blank.clone({ address: "a" });
  await Promise.all([
    saveFromForm("one", blank, first),
    saveFromForm("one", first, first.clone({ label: "web", ssh_config: { port: 2222 } })),
    saveFromForm("other", blank, first),
  ]);
  assert.deepEqual(
    store.getHosts().map(({ label, ssh_config }) => [label, ssh_config?.port === 2222]),
    [
      ["web", true],
      ["", false],
    ],
  );
  assert.equal(store.getSshConfigs().length, 2);
});
