/*
 * Drives FormSaver through whole editing sessions without a server or real waiting. openForm gives
 * the saver a store with one copy of the record and a saveEntity that only notes what it is sent.
 * A test types, lets mocked time pass until a save goes out, and settles the latest save with
 * answer or fail. The last two tests leave the form out and check the merging of edits and the
 * repair of references directly.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { FormEdit } from "#shared/actions/form-edit.ts";
import type { Init } from "#shared/records/base-entity.ts";
import { Group } from "#shared/records/group.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { mergeEdits } from "#shared/records/merge-edits.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { placedIn } from "#shared/vaults/test-team.ts";
import { withFieldValue } from "./field-paths.ts";
import { type FormRules, FormSaver } from "./form-saver.ts";
import { withOwnCredentials } from "./own-credentials.ts";
import { repairReferences } from "./repair-references.ts";

/** A form on a store whose answers the test gives by hand. */
function openForm(t: TestContext, initial: Init<HostFields>, rules: Partial<FormRules<Host>> = {}) {
  // The setImmediate behind settle stays real, so awaiting it lets pending promise callbacks run
  // without moving the mocked clock.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // The saver gets closures that read this object at each call, so a test can swap copy or
  // getSavable midway. Without a local_id there is no copy yet, as for a new record.
  const store = {
    copy: initial.local_id ? new Host(initial) : undefined,
    getSavable: (host: Host): object | undefined => host,
  };
  const sent: Host[] = [];
  const answers: PromiseWithResolvers<Host>[] = [];
  const edits: FormEdit[] = [];
  const saveEntity = (host: Host, edit: FormEdit) => {
    sent.push(host);
    edits.push(edit);
    answers.push(Promise.withResolvers());
    return answers.at(-1)!.promise;
  };
  const saver = new FormSaver<Host>(
    initial,
    {
      EntityClass: Host,
      isAutosave: true,
      getIsValidForSaving: ({ address }) => address !== "",
      saveEntity,
      ...rules,
    },
    { getStored: () => store.copy, repair: (edited) => edited, getSavable: (host) => store.getSavable(host) },
  );
  return {
    saver,
    store,
    sent,
    edits,
    status: () => saver.state.get().savingStatus,
    type: (path: string, value: unknown) =>
      saver.applyFormChanges(withFieldValue(saver.state.get().editableEntity, path, value)),
    // Spans are ticked one by one, so that a timer started when the first runs out gets its own
    // span: 1500 for the wait after an edit, then 500 before sending.
    async pass(...spans: number[]) {
      for (const span of spans) t.mock.timers.tick(span);
      await settle();
    },
    // The stored copy changes first and the promise resolves after it, so the saver meets the new
    // ids, 1 for the host and 5 for its ssh_config, before its save is done.
    async answer() {
      const host = sent.at(-1)!;
      store.copy = new Host({
        ...host,
        local_id: 1,
        ssh_config: host.ssh_config && { ...host.ssh_config, local_id: 5 },
      });
      saver.followStoredCopy();
      answers.at(-1)!.resolve(store.copy);
      await settle();
    },
    async fail() {
      answers.at(-1)!.reject(new Error("no"));
      await settle();
    },
  };
}

const stored = { local_id: 1, address: "a" };

test("a burst of typing is saved once, and the badge follows", async (t) => {
  const form = openForm(t, stored);
  for (const label of ["w", "we", "web"]) {
    await form.pass(500);
    await form.type("label", label);
  }
  // With the last edit at 1500 ms, the badge says "editing" up to 2999 and "saving" from 3000, but
  // the record goes out only at 3500. Each edit restarts the wait, or "w" would have been sent at
  // 2500.
  const outcome = form.saver.whenSaved();
  await form.pass(1499);
  assert.equal(form.status(), "editing");
  await form.pass(1, 499);
  assert.deepEqual([form.status(), form.sent.length], ["saving", 0]);
  await form.pass(1);
  await form.answer();
  assert.deepEqual([form.status(), form.sent.map(({ label }) => label)], ["saved", ["web"]]);
  assert.equal((await outcome)?.label, "web");
});

test("what is typed during a first save waits for the ids, and the new record is announced once", async (t) => {
  const onNewEntityCreated = t.mock.fn();
  const form = openForm(t, {}, { onNewEntityCreated });
  await form.type("address", "a");
  await form.type("ssh_config.port", 22);
  await form.pass(1500, 500);
  // This replaces the whole ssh_config and with it any id inside, so the id 5 asserted below has
  // to come from the answer to the first save.
  await form.type("ssh_config", { port: 23 });
  await form.pass(1500, 500);
  assert.equal(form.sent.length, 1);
  await form.answer();
  assert.equal(form.status(), "saving");
  const { local_id, ssh_config } = form.sent[1]!;
  assert.deepEqual([local_id, ssh_config?.local_id, ssh_config?.port], [1, 5, 23]);
  await form.answer();
  assert.deepEqual([form.status(), onNewEntityCreated.mock.callCount()], ["saved", 1]);
});

test("a change that is taken back during its save is stored before the form may be left", async (t) => {
  const form = openForm(t, stored);
  await form.type("address", "b");
  const leaving = form.saver.saveFormInstantly();
  // Equal to the stored value when it is typed, but no longer once "b" has been stored. Hence the
  // second answer, which brings "a" back into the store.
  await form.type("address", "a");
  await form.answer();
  await form.answer();
  assert.equal((await leaving)?.address, "a");
  assert.equal(form.store.copy?.address, "a");
});

for (const [savesEdits, addresses] of [
  [true, ["a", "ab"]],
  [false, ["a"]],
] as const) {
  test(`a window that closes during a first save sends ${savesEdits ? "the rest as an edit" : "no second record"}`, async (t) => {
    const form = openForm(t, {}, { savesEdits });
    await form.type("address", "a");
    await form.pass(1500, 500);
    await form.type("address", "ab");
    form.saver.flushBeforeUnload();
    assert.deepEqual(
      form.sent.map(({ address }) => address),
      addresses,
    );
    // The edit carries the formId of the first save and that save's record as its base, since no
    // answer has brought an id to refer to.
    if (savesEdits) assert.deepEqual(form.edits[1], { formId: form.edits[0]!.formId, base: form.sent[0] });
  });
}

type OpenForm = ReturnType<typeof openForm>;
/**
 * Each of these arises while an edit is already waiting. An empty label equals the stored one, as
 * the stored record has none.
 */
const obstacles: Record<string, (form: OpenForm) => unknown> = {
  "is not valid": (form) => form.type("address", ""),
  "is back at its stored values": (form) => form.type("label", ""),
  "was discarded": (form) => form.saver.discard(),
  "has lost its record": ({ store, saver }) => {
    store.copy = undefined;
    saver.followStoredCopy();
  },
  "lies in a vault that may no longer be changed": ({ store }) =>
    Object.assign(store, { getSavable: () => undefined }),
};
for (const [name, arise] of Object.entries(obstacles)) {
  test(`nothing is sent for a form that ${name}, and whoever waits is answered`, async (t) => {
    const form = openForm(t, stored);
    await form.type("label", "web");
    // Taken before the obstacle arises: if the saver dropped the edit without settling this
    // promise, the await below would never finish.
    const outcome = form.saver.whenSaved();
    await arise(form);
    await form.pass(1500, 500);
    form.saver.flush();
    await outcome;
    assert.deepEqual(form.sent, []);
    assert.notEqual(form.status(), "saving");
  });
}

test("a failed save keeps the text and says so until one succeeds", async (t) => {
  const form = openForm(t, stored);
  await form.type("label", "web");
  await form.pass(1500, 500);
  await form.fail();
  assert.deepEqual([form.status(), form.saver.state.get().hasSaveFailed], ["editing", true]);
  form.saver.flush();
  await form.answer();
  assert.deepEqual([form.store.copy?.label, form.saver.state.get().hasSaveFailed], ["web", false]);
});

test("whoever may only view the record by now still gets their own password saved, and keeps the rest as typed", async (t) => {
  const ssh_config = { local_id: 5, identity: { is_visible: false, username: "root" } };
  const form = openForm(t, { ...stored, ssh_config });
  // From here on only what withOwnCredentials lets through is sent. A changed label alone leaves
  // nothing to send, which counts as a failed save.
  form.store.getSavable = (host) => withOwnCredentials(form.store.copy, host);
  await form.type("label", "web");
  await form.pass(1500, 500);
  assert.deepEqual([form.sent.length, form.saver.state.get().hasSaveFailed], [0, true]);

  await form.type("ssh_config.identity.password", "own");
  const leaving = form.saver.saveFormInstantly();
  await form.answer();
  assert.equal((await leaving)?.ssh_config?.identity?.password, "own");
  // The password goes out with the label as stored, empty, while the form keeps "web" and still
  // reports a failure.
  assert.deepEqual(
    form.sent.map(({ label, ssh_config }) => [label, ssh_config?.identity?.password]),
    [["", "own"]],
  );
  const { editableEntity, hasSaveFailed } = form.saver.state.get();
  assert.deepEqual([editableEntity.label, hasSaveFailed], ["web", true]);
});

test("a manual form saves only on request, once for a double press, and keeps its id", async (t) => {
  const prefill = (host: Host) => host.clone({ label: "Unnamed" });
  const form = openForm(t, {}, { isAutosave: false, prefill });
  await form.type("address", "a");
  await form.pass(1500, 500);
  form.saver.flush();
  assert.equal(form.sent.length, 0);

  // Only one save goes out for both presses. The first resolves with the record, whose label
  // prefill has set, and the second with undefined.
  const presses = [form.saver.saveFormInstantly(), form.saver.saveFormInstantly()];
  await form.answer();
  assert.deepEqual(
    (await Promise.all(presses)).map((host) => host?.label),
    ["Unnamed", undefined],
  );
  form.store.copy = form.store.copy?.clone({ address: "b" });
  form.saver.followStoredCopy();
  await form.pass(1500, 500);
  // Not awaited, as no answer follows. The local_id 1 from the stored copy makes this an update of
  // the same record, not a second new one.
  void form.saver.saveFormInstantly();
  assert.deepEqual(
    form.sent.map(({ local_id }) => local_id),
    [null, 1],
  );
});

test("a form goes on with the record that takes the place of its own in a move", async (t) => {
  const form = openForm(t, stored);
  const answer = Promise.withResolvers<{ local_id: number }>();
  const moving = form.saver.moveRecord(() => answer.promise);
  await settle();
  // In the middle of a move the old record is gone and the new one is not there yet. The edit
  // typed now waits, and is sent once, under local_id 2, after the move has ended.
  form.store.copy = undefined;
  form.saver.followStoredCopy();
  await form.type("label", "web");
  await form.pass(1500, 500);
  form.store.copy = new Host({ ...stored, local_id: 2 });
  answer.resolve({ local_id: 2 });
  await moving;
  assert.equal(form.saver.state.get().wasRemoved, false);
  await settle();
  assert.deepEqual(
    form.sent.map(({ local_id, label }) => [local_id, label]),
    [[2, "web"]],
  );
});

test("a change that is not confirmed is undone", async (t) => {
  const form = openForm(t, stored, { onConfirmUpdateForm: () => Promise.reject(new Error("no")) });
  await form.type("label", "web");
  await form.pass(1500, 500);
  const { editableEntity, isDirty } = form.saver.state.get();
  assert.deepEqual([editableEntity.label, isDirty, form.sent], ["", false, []]);
});

test("a field that names another record is one value, and an inline identity is merged field by field", () => {
  const host = (group: Init<Group>, identity: object) =>
    new Host({ ...stored, group, ssh_config: { local_id: 5, identity: { is_visible: false, ...identity } } });
  // The second copy switches to group 2 while the third renames group 1; merged field by field,
  // group 2 would end up as "renamed". In the identity both additions survive, and so does the id
  // 9 that the second copy lacks.
  const merged = new Host(
    mergeEdits(
      host({ local_id: 1, label: "web" }, { local_id: 9 }),
      host({ local_id: 2, label: "web" }, { username: "kim" }),
      host({ local_id: 1, label: "renamed" }, { local_id: 9, password: "secret" }),
    ),
  );
  assert.deepEqual([merged.group?.local_id, merged.group?.label], [2, "web"]);
  const { local_id, username, password } = merged.ssh_config!.identity!;
  assert.deepEqual([local_id, username, password], [9, "kim", "secret"]);
});

test("what was attached in the form is dropped when it is gone or lies in the wrong vault", () => {
  const [mine, ours] = [new SshKey({ local_id: 1 }), new SshKey({ local_id: 2, ...placedIn(1) })];
  const hosts = [new Host({ local_id: 2, id: 20, ...placedIn(1) }), new Host({ local_id: 3 })];
  const groups = [new Group({ local_id: 1, ...placedIn(1) })];
  const state = rootReducer(undefined, updateEntities({ sshKeys: [mine, ours], hosts, groups }));
  const base = new Host({ ...stored, ...placedIn(1), credentials_mode: "no_credentials_sharing" });
  const repaired = (changes: Init<HostFields>) =>
    new Host(repairReferences(state, base.clone(changes), base));
  const keptKey = (ssh_key: SshKey) =>
    repaired({ ssh_config: { identity: { is_visible: false, ssh_key } } }).ssh_config?.identity?.ssh_key;
  // Chain entries name hosts by local_id alone. Of 2, 3 and 4 only host 2 stays: 3 lies outside
  // the record's vault and 4 is not in the state. A chain left without hosts becomes null, not an
  // empty list.
  const keptChain = (...ids: number[]) =>
    repaired({ ssh_config: { host_chain: { hosts_chain: ids.map((local_id) => ({ local_id })) } } })
      .ssh_config?.host_chain;

  // The base lies in a team's vault and does not share credentials, so a key placed in that vault
  // is dropped and one outside it is kept.
  assert.deepEqual([keptKey(mine), keptKey(ours)], [mine, null]);
  assert.equal(repaired({ group: groups[0] }).group?.local_id, 1);
  assert.equal(repaired({ group: { local_id: 4, ...placedIn(1) } }).group, null);
  assert.deepEqual(
    keptChain(2, 3, 4)?.hosts_chain.map(({ id }) => id),
    [20],
  );
  assert.equal(keptChain(3, 4), null);
});
