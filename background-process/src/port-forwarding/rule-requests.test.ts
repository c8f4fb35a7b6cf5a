import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import {
  deletePortForwardingRules,
  duplicatePortForwardingRules,
  savePortForwardingRule,
  savePortForwardingRuleInteraction,
} from "#shared/actions/entities.ts";
import { withFormEdit } from "#shared/actions/form-edit.ts";
import { Host } from "#shared/records/host.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { sync } from "#shared/state/sync.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { serveRuleRequests } from "./rule-requests.ts";

async function start(t: TestContext) {
  const served = await startRecordRequests(t, serveRuleRequests);
  const host = new Host({ label: "gate", address: "gate.example" });
  await served.store.changeRecords((writer) => writer.setHost(host));
  const save = (fields: object) =>
    served.ask(
      savePortForwardingRule,
      new PortForwardingRule({ pf_type: "Dynamic Rule", local_port: 1080, host, ...fields }),
    );
  const labels = () => served.getState().entities.portForwardingRules.map(({ label }) => label);
  return { ...served, save, labels };
}

test("a rule is stored without its status, and not at all when its host is gone", async (t) => {
  const { save, labels } = await start(t);
  const rule = await save({ label: "proxy", status: "connected" });
  assert.equal(rule.status, "disconnected");
  await save({ ...rule, label: "renamed" });
  await assert.rejects(save({ label: "orphan", host: new Host({ local_id: 99 }) }));
  assert.deepEqual(labels(), ["renamed"]);
});

test("a form's save keeps what was changed elsewhere, and brings no removed rule back", async (t) => {
  const { ask, save, labels, store } = await start(t);
  const other = new Host({ label: "other", address: "other.example" });
  await store.setHost(other);
  const base = await save({ label: "proxy" });
  const request = withFormEdit(savePortForwardingRule, { formId: "form", base });
  const saveEdit = () => ask(request, new PortForwardingRule({ ...base, host: other }));
  await save({ ...base, local_port: 1081 });
  const { local_port, host } = await saveEdit();
  assert.deepEqual([local_port, host.label], [1081, "other"]);

  await ask(deletePortForwardingRules, [base]);
  await assert.rejects(saveEdit());
  assert.deepEqual(labels(), []);
});

test("copies are stored under labels of their own before the answer, and a missing rule is skipped", async (t) => {
  const { ask, save, labels } = await start(t);
  const [named, unnamed] = [await save({ label: "proxy" }), await save({})];
  await ask(duplicatePortForwardingRules, [named, new PortForwardingRule({ local_id: 99 }), named, unnamed]);
  const text = "SOCKS proxy on local port 1080 through gate";
  assert.deepEqual(labels(), ["proxy", "", "proxy (1)", "proxy (2)", `${text} (1)`]);
});

test("a rule's last use is noted without a sync, and goes with the rule", async (t) => {
  const { ask, save, labels, store, actions } = await start(t);
  const rule = await save({});
  const [localId, date] = [rule.local_id!, new Date(2020, 1, 2)];
  actions.length = 0;
  await ask(savePortForwardingRuleInteraction, { localId, date });
  assert.deepEqual(store.getPortForwardingRule(rule)?.interaction_date, date);
  assert.ok(!actions.some(({ type }) => type === sync.request.type));

  await ask(deletePortForwardingRules, [rule]);
  assert.deepEqual(labels(), []);
  assert.equal(store.historyRepository.getPfInteraction(localId), null);
});
