import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { destroyDialog } from "#shared/actions/dialogs.ts";
import {
  type ChangeVaultRequest,
  changeVault,
  changingVaultWizard,
  moveToVault,
} from "#shared/actions/vaults.ts";
import { windowDestroyed } from "#shared/actions/windows.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { PERSONAL_VAULT_TARGET_STATE as PERSONAL, sameVault } from "#shared/records/vault.ts";
import { type ChangeVaultQuestion, changeVaultWizardUpdated } from "#shared/state/change-vault-wizards.ts";
import { removeUniqueTitleCounter } from "#shared/state/tab-titles.ts";
import { doWaitingWork } from "#shared/undo.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import type { Transferable } from "#shared/vaults/transfer.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import type { Store } from "../storage/store.ts";
import { makeHost } from "../storage/test-actions.ts";
import { dump } from "./test-rows.ts";
import { serveVaultChanges } from "./vault-change-requests.ts";

const [TEAM, OTHER, VIEW_ONLY] = [placedIn(1), placedIn(2), placedIn(3)];

type Answers = Partial<Record<ChangeVaultQuestion, string | (() => unknown)>>;
const withCredentials: Answers = { select_credentials_mode: "credentials_sharing" };
const withAll: Answers = { ...withCredentials, resolve_conflicts: "Move" };

async function startVaults(t: TestContext, { isSyncingKeys = true } = {}) {
  const background = await startRecordRequests(t, (store) =>
    serveVaultChanges({ store, settings: { isSyncingKeys: () => isSyncingKeys } }),
  );
  const { dispatch, runner, ask } = background;
  const joinTeam = () =>
    teamActions({ Team: "Editor", Other: "Editor", Audit: "Member" }).forEach(
      (action) => void dispatch(action),
    );
  joinTeam();

  /** Runs a change with the given answers. `asked` gets each question with the labels that it lists. */
  async function change(
    entities: Transferable[],
    targetState: object,
    answers: Answers = {},
    fields: Partial<ChangeVaultRequest> = {},
  ) {
    const wizardID = fields.wizardID ?? crypto.randomUUID();
    const asked: string[] = [];
    const user = runner.run(function* () {
      yield* takeEvery(changeVaultWizardUpdated, ({ payload: { step, backReferences } }) => {
        if (step === "process") return;
        setImmediate(async () => {
          if (step === "success") return dispatch(changingVaultWizard.closed({ wizardID, windowId: 3 }));
          const { portForwarding, ...dependencies } = backReferences!;
          const listed = step === "resolve_conflicts" ? Object.values(dependencies).flat() : portForwarding;
          asked.push([step, ...listed.map(({ label }) => label)].join(" "));
          const given = answers[step!];
          const payload = typeof given === "function" ? await given() : given;
          if (typeof payload === "string")
            dispatch(changingVaultWizard[step!]({ wizardID, windowId: 3, payload } as never));
          else if (!given) dispatch(changingVaultWizard.closed({ wizardID, windowId: 3 }));
        });
      });
    });
    const request = {
      wizardID,
      entities,
      targetState,
      operation: "Move",
      source: "ContextMenu",
      cancelable: false,
      ...fields,
    };
    const answer = await ask(changeVault, request as ChangeVaultRequest).finally(() => user.cancel());
    return { changed: answer.entities as Transferable[], asked };
  }
  return { ...background, change, joinTeam };
}

const textIn = (store: Store, vault: object) =>
  JSON.stringify(dump(store).filter((row) => sameVault(row, vault)));

/** A host with everything that a host can need. */
async function makeFullHost(store: Store) {
  const key = new SshKey({
    label: "key",
    private_key: "private text",
    certificates: [{ certificate: "signed" }],
  });
  const snippet = new Snippet({ label: "snippet", script: "uptime" });
  const jump = makeHost("jump");
  const group = new Group({ label: "group" });
  await Promise.all([
    store.setSshKey(key),
    store.setSnippet(snippet),
    store.setHost(jump),
    store.setGroup(group),
  ]);
  const identity = { is_visible: false, username: "admin", password: "own password", ssh_key: key };
  const proxy = {
    hostname: "proxy",
    identity: { is_visible: false, username: "passer", password: "proxy password" },
  };
  const ssh_config = { identity, proxy, startup_snippet: snippet, host_chain: { hosts_chain: [jump] } };
  const host = new Host({ label: "full", address: "192.0.2.9", group, tags: ["blue"], ssh_config });
  await store.setHost(host);
  const rule = new PortForwardingRule({ label: "rule", host });
  await store.setPortForwardingRule(rule);
  return { key, snippet, jump, group, host: store.getHost(host)!, rule };
}

function describeLogin(host: Host | null) {
  const { identity, proxy, startup_snippet, host_chain } = host!.ssh_config!;
  const key = identity?.ssh_key;
  return [
    identity?.password,
    key?.private_key,
    key?.certificates.length,
    proxy?.identity?.password,
    startup_snippet?.script,
    host_chain && removeUniqueTitleCounter(host_chain.displayLabel),
    host!.tags,
  ];
}

test("a moved or copied host takes all along, and its secrets only if the user shares them", async (t) => {
  for (const operation of ["Move", "Copy"] as const) {
    for (const mode of ["credentials_sharing", "no_credentials_sharing"]) {
      for (const selected of ["host", "group"] as const) {
        const { store, change, getState } = await startVaults(t);
        const records = await makeFullHost(store);
        const [login, before] = [describeLogin(records.host), dump(store)];
        const answers = {
          select_credentials_mode: mode,
          resolve_conflicts: "Move",
          resolve_port_forwarding_conflicts: "Move",
        };
        await change([records[selected]], TEAM, answers, { operation });

        const label = `${operation} ${selected} ${mode}`;
        const there = store.getHosts().find((host) => host.label === "full" && host.is_shared)!;
        assert.deepEqual(describeLogin(there), login, label);
        assert.equal(there.group?.label, selected === "group" ? "group" : undefined, label);
        const shared = textIn(store, TEAM);
        for (const text of ["uptime", "jump", "blue"]) assert.ok(shared.includes(text), `${label}: ${text}`);
        assert.equal(shared.includes('"rule"'), operation === "Move", label);
        for (const secret of [
          "admin",
          "own password",
          "private text",
          "signed",
          "proxy password",
          "secret of a host",
        ]) {
          assert.equal(shared.includes(secret), mode === "credentials_sharing", `${label}: ${secret}`);
        }
        if (operation === "Copy")
          for (const row of before) assert.ok(textIn(store, PERSONAL).includes(JSON.stringify(row)), label);
        assert.deepEqual(getState().changeVaultWizards, {});
        assert.equal(getState().entities.hosts.filter((host) => sameVault(host, TEAM)).length, 2);
      }
    }
  }
});

test("what others still use is copied or moved, as the user says", async (t) => {
  for (const resolution of ["Copy", "Move"]) {
    const { store, change } = await startVaults(t);
    const { key, snippet } = await makeFullHost(store);
    const identity = new Identity({ label: "login", is_visible: true, username: "deploy", ssh_key: key });
    await store.setIdentity(identity);
    const [goes, stays] = ["goes", "stays"].map(
      (label) => new Host({ label, ssh_config: { port: 2200, identity, startup_snippet: snippet } }),
    ) as [Host, Host];
    await Promise.all([store.setHost(goes), store.setHost(stays)]);
    const { asked } = await change([goes], TEAM, { ...withCredentials, resolve_conflicts: resolution });
    assert.deepEqual(asked, ["select_credentials_mode", "resolve_conflicts snippet key login"]);

    const vaultsOf = (host: Host) => {
      const { port, identity, startup_snippet } = store.getHost(host)!.ssh_config!;
      return [
        port,
        ...[identity, identity?.ssh_key, startup_snippet].map((record) =>
          record ? record.encrypted_with : "none",
        ),
      ];
    };
    assert.deepEqual(vaultsOf(goes), [2200, 10, 10, 10]);
    assert.deepEqual(
      vaultsOf(stays),
      resolution === "Copy" ? [2200, null, null, null] : [2200, "none", "none", "none"],
    );
  }
});

test("a host keeps its proxy's login from the Keychain, which the team gets only if the user shares it", async (t) => {
  for (const mode of ["credentials_sharing", "no_credentials_sharing"]) {
    for (const operation of ["Copy", "Move"] as const) {
      const { store, change } = await startVaults(t);
      const identity = new Identity({
        label: "passer",
        is_visible: true,
        username: "passer",
        password: "word",
      });
      await store.setIdentity(identity);
      const host = new Host({ label: "host", ssh_config: { proxy: { hostname: "proxy", identity } } });
      await store.setHost(host);
      const answers = { select_credentials_mode: mode, resolve_conflicts: "Move" };
      const { changed, asked } = await change([host], TEAM, answers, { operation });
      const isShared = mode === "credentials_sharing";
      const label = `${operation} ${mode}`;
      const { username, password, is_shared } = store.getHost(changed[0]!)!.ssh_config!.proxy!.identity!;
      assert.deepEqual([username, password, is_shared], ["passer", "word", isShared], label);
      assert.equal(textIn(store, TEAM).includes("word"), isShared, label);
      const isMoved = isShared && operation === "Move";
      assert.equal(asked.includes("resolve_conflicts passer"), isMoved, label);
      assert.equal(store.getIdentity(identity)!.is_shared, isMoved, label);
      if (operation === "Copy")
        assert.equal(store.getHost(host)!.ssh_config!.proxy!.identity!.local_id, identity.local_id, label);
    }
  }
});

test("rules go along, are removed, or stay with the original of a copied host", async (t) => {
  const cases = [
    { answers: ["Move", "Move"], listed: "rule via", rules: ["rule: moved full", "via: moved jump"] },
    { answers: ["Move", "Remove"], listed: "rule via", rules: [] },
    { answers: ["Copy", "Move"], listed: "rule", rules: ["rule: moved full", "via: personal jump"] },
    { answers: ["Copy", "Remove"], listed: "rule", rules: ["via: personal jump"] },
    { answers: ["Copy"], selectsRule: true, rules: ["rule: moved full", "via: personal jump"] },
  ];
  for (const {
    answers: [resolve_conflicts, resolve_port_forwarding_conflicts],
    listed,
    rules,
    selectsRule,
  } of cases) {
    const { store, change } = await startVaults(t);
    const { host, jump, rule } = await makeFullHost(store);
    await store.setPortForwardingRule(new PortForwardingRule({ label: "via", host: jump }));
    await store.setHost(new Host({ label: "behind", ssh_config: { host_chain: { hosts_chain: [jump] } } }));
    const { asked } = await change(selectsRule ? [host, rule] : [host], TEAM, {
      ...withCredentials,
      resolve_conflicts,
      resolve_port_forwarding_conflicts,
    });
    const rulesAsked = asked[2]?.split(" ").slice(1).toSorted().join(" ");
    assert.deepEqual([asked[1], rulesAsked], ["resolve_conflicts snippet key jump", listed]);
    const places = store.getPortForwardingRules().map((each) => {
      assert.ok(sameVault(each, each.host!));
      return `${each.label}: ${each.is_shared ? "moved" : "personal"} ${each.host!.label}`;
    });
    assert.deepEqual(places, rules);
    assert.equal(store.getHost(host)!.ssh_config!.host_chain!.hosts_chain[0]!.is_shared, true);
  }
});

test("whatever ends a change early leaves every record as it was, and a wait loses no edit", async (t) => {
  const { store, change, dispatch, answerUndo, getState } = await startVaults(t);
  const { host } = await makeFullHost(store);
  const [snippet, key] = [new Snippet({ label: "spare", script: "uptime" }), new SshKey({ label: "spare" })];
  await Promise.all([store.setSnippet(snippet), store.setSshKey(key)]);
  const before = dump(store);
  const wizardID = "wizard";
  const ends = [undefined, () => dispatch(destroyDialog(wizardID)), () => dispatch(windowDestroyed(3))];
  for (const resolve_port_forwarding_conflicts of ends) {
    await assert.rejects(
      change([host], TEAM, { ...withAll, resolve_port_forwarding_conflicts }, { wizardID }),
      UserCancelDialogueError,
    );
  }
  const undone = change([snippet], TEAM, {}, { cancelable: true });
  assert.equal(answerUndo("canceled"), "Moving spare to Team vault");
  await assert.rejects(undone, UserCancelDialogueError);
  const failing = t.mock.method(store.hostsRepository, "save", () => assert.fail("The disk is full"));
  await assert.rejects(
    change([host], TEAM, { ...withAll, resolve_port_forwarding_conflicts: "Remove" }),
    /disk is full/,
  );
  failing.mock.restore();
  assert.deepEqual([dump(store), getState().changeVaultWizards], [before, {}]);

  const waiting = change([snippet, key], TEAM, {}, { cancelable: true });
  await Promise.all([store.setSnippet(snippet.clone({ script: "edited" })), store.deleteSshKey(key)]);
  answerUndo("processed");
  assert.deepEqual(
    (await waiting).changed.map((record) => [(record as Snippet).script, record.is_shared]),
    [["edited", true]],
  );
  assert.equal(store.getSshKey(key), null);
});

test("only Undo drops a move that waits for it: without its window or the program, it happens at once", async (t) => {
  const { store, change, dispatch, getState } = await startVaults(t);
  const snippet = new Snippet({ label: "snippet", script: "uptime" });
  await store.setSnippet(snippet);
  const ends = [windowDestroyed(3), logout.request(undefined), doWaitingWork()];
  for (const [index, end] of ends.entries()) {
    const target = index % 2 === 0 ? TEAM : PERSONAL;
    const moving = change([store.getSnippet(snippet)!], target, {}, { cancelable: true });
    dispatch(windowDestroyed(4));
    assert.ok(!sameVault(store.getSnippet(snippet)!, target));
    dispatch(end);
    // A process that is about to exit does not wait for a promise.
    assert.ok(sameVault(store.getSnippet(snippet)!, target), end.type);
    await moving;
    if (index === 0) assert.deepEqual(getState().snacks, [], "nobody is offered to undo what is done");
  }

  const targetGroup = new Group({ label: "group" });
  await store.setGroup(targetGroup);
  const host = makeHost("dragged").clone(TEAM);
  await store.setHost(host);
  const dragging = change([host], PERSONAL, {}, { cancelable: true, targetGroup });
  dispatch(doWaitingWork());
  assert.equal(store.getHost(host)!.group?.label, "group");
  await dragging;
});

test("what would leave its vault unchosen is named, and a copy leaves it where it is", async (t) => {
  const credentials_mode = "credentials_sharing";
  const identity = { is_visible: false, username: "root", password: "team password" };
  const place = { ...TEAM, credentials_mode } as const;
  type Make = (store: Store, web: Host) => Promise<Transferable>;
  const save = <Kind extends Transferable>(record: Kind, saving: Promise<void>) => saving.then(() => record);
  const cases: Record<string, Make> = {
    "host web1": (store, web) => {
      const snippet = new Snippet({ label: "deploy", script: "make", targetHosts: [web], ...TEAM });
      return save(snippet, store.setSnippet(snippet));
    },
    "jump host web1": (store, web) => {
      const host = new Host({ label: "db", ssh_config: { host_chain: { hosts_chain: [web] } }, ...place });
      return save(host, store.setHost(host));
    },
    "rule's host web1": (store, web) => {
      const rule = new PortForwardingRule({ label: "tunnel", host: web, ...TEAM });
      return save(rule, store.setPortForwardingRule(rule));
    },
    "package's host web1": async (store, web) => {
      const snippets = new SnippetsPackage({ label: "chores", ...TEAM });
      await store.setSnippetsPackage(snippets);
      await store.setSnippet(
        new Snippet({ label: "in package", script: "ls", package: snippets, targetHosts: [web], ...TEAM }),
      );
      return snippets;
    },
  };
  for (const [name, make] of Object.entries(cases)) {
    const { store, change } = await startVaults(t);
    const web = new Host({ label: "web1", address: "192.0.2.11", ssh_config: { identity }, ...place });
    await store.setHost(web);
    const chosen = await make(store, web);
    const before = JSON.stringify(store.getHost(web));
    const { asked, changed } = await change([chosen], PERSONAL, { resolve_conflicts: "Copy" });
    assert.deepEqual([asked, changed[0]!.is_shared], [["resolve_conflicts web1"], false], name);
    assert.equal(JSON.stringify(store.getHost(web)), before, name);
    const copy = store.getHosts().find(({ label, is_shared }) => label === "web1" && !is_shared)!;
    assert.equal(copy.ssh_config!.identity!.password, "team password", name);
  }
});

test("who would lose a chosen record is named, and keeps it unless the user says otherwise", async (t) => {
  const place = { ...TEAM, credentials_mode: "credentials_sharing" } as const;
  const makeRecords = async (store: Store) => {
    const key = new SshKey({ ...TEAM, label: "key", private_key: "private text" });
    await store.setSshKey(key);
    const login = new Identity({
      ...TEAM,
      label: "login",
      is_visible: true,
      username: "deploy",
      ssh_key: key,
    });
    await store.setIdentity(login);
    const script = new Snippet({ ...TEAM, label: "script", script: "uptime" });
    await store.setSnippet(script);
    const jump = new Host({ ...place, label: "jump" });
    await store.setHost(jump);
    const host_chain = { hosts_chain: [jump] };
    const ssh_config = { identity: login, startup_snippet: script, host_chain };
    const inline = { is_visible: false, username: "root", ssh_key: key };
    await store.setGroup(new Group({ ...place, label: "group", ssh_config: { identity: login } }));
    await store.setHost(new Host({ ...place, label: "web", ssh_config }));
    await store.setHost(new Host({ ...place, label: "own login", ssh_config: { identity: inline } }));
    await store.setHost(new Host({ ...place, label: "proxied", ssh_config: { proxy: { identity: login } } }));
    await store.setSnippet(new Snippet({ ...TEAM, label: "chore", script: "ls", targetHosts: [jump] }));
    // What lies in the target vault loses nothing.
    await store.setHost(new Host({ label: "mine", ssh_config }));
    return { key, login, script, jump };
  };
  const losers = {
    key: ["login", "own login"],
    login: ["group", "proxied", "web"],
    script: ["web"],
    jump: ["chore", "web"],
  };
  for (const [name, expected] of Object.entries(losers)) {
    for (const resolve_conflicts of ["Copy", "Move"]) {
      const { store, change } = await startVaults(t);
      const chosen = (await makeRecords(store))[name as keyof typeof losers];
      const show = () =>
        [
          ...store.getHosts(),
          ...store.getGroups(),
          store.getIdentity({ local_id: 1 }),
          store.getSnippet({ local_id: 2 }),
        ]
          .map((record) => [
            record!.label,
            JSON.stringify(record, (field, value) => (field === "local_updated_at" ? null : value)),
          ])
          .filter(([label]) => label !== name);
      const before = show();
      const { asked, changed } = await change([chosen], PERSONAL, { resolve_conflicts });
      const message = `${resolve_conflicts} ${name}`;
      const needed = name === "login" ? ["key"] : [];
      assert.deepEqual(
        asked[0]!.match(/(?<= )(own )?\w+/g)!.sort(),
        [...needed, ...expected].sort(),
        message,
      );
      const [first] = changed as [SshKey];
      assert.deepEqual([first.is_shared, first.label], [false, name], message);
      const after = show();
      const hit = before.flatMap(([label, text], index) => (text === after[index]![1] ? [] : label));
      if (resolve_conflicts === "Copy") assert.deepEqual(hit, [], message);
      else for (const label of expected) assert.ok(hit.includes(label), `${message}: ${label}`);
    }
  }
});

test("hosts that are shared unasked leave an original only to hosts that need it", async (t) => {
  const { store, ask } = await startVaults(t);
  const [jump, web] = [makeHost("jump"), makeHost("web")];
  for (const host of [jump, web, makeHost("jump").clone(TEAM)]) await store.setHost(host);
  await store.setSnippet(new Snippet({ label: "chore", script: "ls", targetHosts: [jump, web] }));
  await store.setHost(new Host({ label: "behind", ssh_config: { host_chain: { hosts_chain: [jump] } } }));
  await ask(moveToVault, { entities: [jump, web], targetState: TEAM });
  assert.deepEqual(
    store
      .getHosts()
      .map(({ label, is_shared }) => `${label}${is_shared ? " in the team" : ""}`)
      .sort(),
    ["behind", "jump", "jump (1) in the team", "jump in the team", "web in the team"],
  );
});

test("of a chosen group, a host that others use stays with what it has inherited", async (t) => {
  const { store, change } = await startVaults(t);
  const group = new Group({ label: "group", ssh_config: { port: 2200 } });
  await store.setGroup(group);
  const jump = makeHost("jump", group).clone({ ssh_config: {} });
  await store.setHost(jump);
  await store.setHost(makeHost("in group", group));
  await store.setHost(new Host({ label: "behind", ssh_config: { host_chain: { hosts_chain: [jump] } } }));
  const { asked } = await change([store.getGroup(group)!], TEAM, { ...withAll, resolve_conflicts: "Copy" });
  assert.equal(asked[1], "resolve_conflicts behind");
  const hosts = store.getHosts().map((host) => {
    const chain = host.ssh_config?.host_chain?.displayLabel ?? "";
    return [host.label, host.is_shared, host.group?.label, host.getMergedSshConfig().port, chain].join();
  });
  assert.deepEqual(hosts.sort(), [
    "behind,false,,22,jump",
    "in group,true,group,2222,",
    "jump,false,,2200,",
    "jump,true,group,2200,",
  ]);
});

test("a startup snippet comes along without the hosts that it runs on by itself", async (t) => {
  for (const resolve_conflicts of ["Move", "Copy"]) {
    const { store, change } = await startVaults(t);
    const identity = { is_visible: false, username: "root", password: "bystander's password" };
    const bystander = new Host({ label: "bystander", ssh_config: { identity } });
    await store.setHost(bystander);
    const greeting = new Snippet({ label: "greeting", script: "uptime", targetHosts: [bystander] });
    await store.setSnippet(greeting);
    const host = new Host({ label: "chosen", ssh_config: { startup_snippet: greeting } });
    await store.setHost(host);
    const { asked } = await change([host], TEAM, { ...withCredentials, resolve_conflicts });
    assert.equal(asked[1], "resolve_conflicts greeting");
    assert.equal(store.getHost(bystander)!.is_shared, false);
    assert.doesNotMatch(textIn(store, TEAM), /bystander/);
    const { script, targetHosts } = store.getHost(host)!.ssh_config!.startup_snippet!;
    assert.deepEqual([script, targetHosts], ["uptime", []]);
    if (resolve_conflicts === "Copy") assert.equal(store.getSnippet(greeting)!.targetHosts!.length, 1);
  }
});

test("what a host or group inherited stays in force when it leaves its group", async (t) => {
  for (const mode of ["credentials_sharing", "no_credentials_sharing"] as const) {
    for (const operation of ["Move", "Copy"] as const) {
      const { store, change } = await startVaults(t);
      const jump = makeHost("jump");
      await store.setHost(jump);
      const outer = new Group({
        label: "outer",
        ssh_config: {
          identity: { is_visible: false, username: "deploy", password: "group password" },
          proxy: { hostname: "proxy" },
          host_chain: { hosts_chain: [jump] },
          env_variables: [{ name: "STAGE", value: "live" }],
        },
        telnet_config: { port: 2323, identity: { is_visible: false, username: "old" } },
      });
      await store.setGroup(outer);
      const group = new Group({ label: "inner", parent_group: outer, ssh_config: { port: 2200 } });
      await store.setGroup(group);
      const own = { is_visible: false, username: "own name" };
      const host = new Host({ label: "host", group, ssh_config: { identity: own, color_scheme: "dark" } });
      await store.setHost(host);
      const before = JSON.stringify(store.getGroup(group));

      const inForce = (record: Host | Group) => {
        const [ssh, telnet] = [record.getMergedSshConfig(), record.getMergedTelnetConfig()];
        const chain = removeUniqueTitleCounter(ssh.host_chain!.displayLabel);
        const logins = [ssh, telnet].map(({ port, identity }) => [
          port,
          identity.username,
          identity.password,
        ]);
        return [...logins, ssh.color_scheme, ssh.proxy!.hostname, ssh.env_variables, chain];
      };
      for (const chosen of [store.getHost(host)!, store.getGroup(group)!]) {
        const wanted = inForce(chosen);
        const answers = { select_credentials_mode: mode, resolve_conflicts: "Copy" };
        const [moved] = (await change([chosen], TEAM, answers, { operation })).changed as [Host | Group];
        assert.deepEqual([moved.is_shared, moved.parentGroups], [true, []]);
        assert.deepEqual(inForce(moved), wanted, `${operation} ${mode} ${chosen.entityName}`);
        assert.equal(/deploy|group password/.test(textIn(store, TEAM)), mode === "credentials_sharing");
        if (chosen.entityName === "host") assert.equal(JSON.stringify(store.getGroup(group)), before);
      }
    }
  }
});

test("whoever has only a user name of their own keeps the inherited rest when their group leaves its own", async (t) => {
  for (const mode of ["credentials_sharing", "no_credentials_sharing"] as const) {
    for (const operation of ["Move", "Copy"] as const) {
      const { store, change } = await startVaults(t);
      const ssh_key = new SshKey({ label: "key", private_key: "private text" });
      await store.setSshKey(ssh_key);
      const login = { label: "login", username: "deploy", password: "secret", ssh_key };
      const identity = new Identity({ is_visible: true, ...login });
      await store.setIdentity(identity);
      const outer = new Group({ label: "outer", ssh_config: { identity }, telnet_config: { identity } });
      await store.setGroup(outer);
      const chosen = new Group({ label: "chosen", parent_group: outer });
      await store.setGroup(chosen);
      const inner = new Group({ label: "inner", parent_group: chosen });
      await store.setGroup(inner);
      const own = { identity: { is_visible: false, username: "own name" } };
      for (const [label, group] of Object.entries({ near: chosen, deep: inner }))
        await store.setHost(new Host({ label, group, ssh_config: own, telnet_config: own }));
      await store.setHost(new Host({ label: "inherits", group: chosen, ssh_config: {} }));
      const logins = (vault: object) =>
        store
          .getHosts()
          .filter((host) => sameVault(host, vault))
          .map((host) => {
            const [ssh, telnet] = [host.getMergedSshConfig().identity, host.getMergedTelnetConfig().identity];
            const values = [ssh, telnet].flatMap(({ username, password, ssh_key }) => [
              username,
              password,
              ssh_key?.private_key,
            ]);
            return [host.label, ...values].join();
          })
          .sort();
      const before = logins(PERSONAL);
      const answers = { select_credentials_mode: mode, resolve_conflicts: "Copy" };
      await change([chosen], TEAM, answers, { operation });
      assert.deepEqual(logins(TEAM), before, `${operation} ${mode}`);
      assert.equal(/secret|private text/.test(textIn(store, TEAM)), mode === "credentials_sharing");
    }
  }
});

test("without an answer only the chosen records move, with the rules of chosen hosts, and others keep their login", async (t) => {
  const { store, ask } = await startVaults(t);
  const key = new SshKey({ label: "key (2)", private_key: "private text" });
  await store.setSshKey(key);
  const identity = new Identity({ label: "login", is_visible: true, username: "deploy", ssh_key: key });
  await store.setIdentity(identity);
  const jump = new Host({ label: "jump", ssh_config: { identity } });
  await store.setHost(jump);
  const group = new Group({ label: "group", ssh_config: { identity } });
  await store.setGroup(group);
  const fields = { group, ssh_config: { host_chain: { hosts_chain: [jump] } } };
  const [chosen, other] = [new Host({ label: "chosen", ...fields }), new Host({ label: "other", ...fields })];
  for (const host of [chosen, other]) await store.setHost(host);
  for (const host of [chosen, jump])
    await store.setPortForwardingRule(new PortForwardingRule({ label: `to ${host.label}`, host }));
  const staying = () => JSON.stringify([other, jump].map((host) => store.getHost(host)));
  const before = staying();

  const targetState = { ...TEAM, credentials_mode: "credentials_sharing" } as const;
  await ask(moveToVault, { entities: [chosen], targetState });
  assert.equal(staying(), before);
  const { identity: login, host_chain } = store.getHost(chosen)!.ssh_config!;
  assert.deepEqual(
    [login!.is_shared, login!.ssh_key!.private_key, host_chain!.displayLabel],
    [true, "private text", "jump"],
  );
  assert.deepEqual(
    store.getPortForwardingRules().map(({ label, is_shared, host }) => [label, is_shared, host.label]),
    [
      ["to chosen", true, "chosen"],
      ["to jump", false, "jump"],
    ],
  );

  await ask(moveToVault, { entities: [other], targetState });
  const shared = [...store.getHosts(), ...store.getSshKeys()].filter(({ is_shared }) => is_shared);
  assert.deepEqual(
    shared.map(({ label }) => label).sort(),
    ["chosen", "jump", "key (2)", "other"],
    "the next host finds the copies of what it shares with the first",
  );
  assert.equal(store.getHosts().length + store.getSshKeys().length, 4 + 2);
});

test("nothing leaves a vault that the user may only view, and nothing enters one", async (t) => {
  const { store, change, ask } = await startVaults(t);
  const jump = makeHost("their jump").clone(VIEW_ONLY);
  await store.setHost(jump);
  const host = new Host({ label: "mine", ssh_config: { host_chain: { hosts_chain: [jump] } } });
  const snippet = new Snippet({ label: "theirs", script: "ls", targetHosts: [jump], ...VIEW_ONLY });
  await store.setHost(host);
  const before = dump(store);
  await assert.rejects(
    change([host], TEAM, withCredentials),
    /"their jump" lies in a vault that you may only view/,
  );
  await assert.rejects(ask(moveToVault, { entities: [jump], targetState: PERSONAL }), /their jump/);
  await assert.rejects(ask(moveToVault, { entities: [host], targetState: VIEW_ONLY }), /may not add/);
  await assert.rejects(change([jump], PERSONAL, {}, { operation: "Copy" }), /their jump/);
  assert.deepEqual((await change([host], PERSONAL)).changed, []);
  assert.deepEqual(dump(store), before);

  await store.setSnippet(snippet);
  const [copy] = (await change([snippet], PERSONAL, {}, { operation: "Copy" })).changed as [Snippet];
  assert.deepEqual([copy.script, copy.targetHosts, store.getHosts().length], ["ls", [], 2]);
});

test("an earlier copy is used again only while it is still one and lies in the target vault, and only for the same user", async (t) => {
  const { store, change, ask, dispatch, joinTeam } = await startVaults(t);
  const { host, snippet } = await makeFullHost(store);
  const copyHost = async () => {
    const [copy] = (await change([host], TEAM, withCredentials, { operation: "Copy" })).changed as [Host];
    return copy.ssh_config!.startup_snippet!;
  };
  const old = await copyHost();
  assert.equal((await copyHost()).local_id, old.local_id);
  await store.setSnippet(store.getSnippet(snippet)!.clone({ script: "edited" }));
  const first = await copyHost();
  assert.deepEqual([old.script, first.script], ["uptime", "edited"]);
  await ask(moveToVault, {
    entities: [first],
    targetState: OTHER,
    conflictResolutions: { resolution: "Move" },
  });
  const second = await copyHost();
  assert.deepEqual([second.encrypted_with, store.getSnippet(first)!.encrypted_with], [10, 20]);
  dispatch(logout.success(undefined, "1"));
  joinTeam();
  assert.notEqual((await copyHost()).local_id, second.local_id);
});

test("with key sync off, credentials that become personal are new records, so that the service deletes the team's", async (t) => {
  for (const is_visible of [true, false]) {
    const { store, ask } = await startVaults(t, { isSyncingKeys: false });
    const { host } = await makeFullHost(store);
    await store.setIdentity(host.ssh_config!.identity!.clone({ is_visible }));
    const move = async (targetState: typeof PERSONAL) =>
      (
        await ask(moveToVault, {
          entities: [store.getHost(host)!],
          targetState: { ...targetState, credentials_mode: "credentials_sharing" },
          conflictResolutions: { resolution: "Move" },
        })
      ).entities[0] as Host;
    const shared = (await move(TEAM)).ssh_config!.identity!;
    const back = await move(PERSONAL);
    assert.deepEqual(describeLogin(back), describeLogin(host));
    assert.deepEqual(
      [store.getIdentity(shared), store.getSshKey(shared.ssh_key!), back.credentials_mode],
      [null, null, null],
    );
    assert.doesNotMatch(textIn(store, TEAM), /password|private/);
  }
});

test("an edit that arrives just after a move was asked for is not overwritten by it", async (t) => {
  const { store, ask } = await startVaults(t);
  const { snippet } = await makeFullHost(store);
  const conflictResolutions = { resolution: "Move" } as const;
  const moving = ask(moveToVault, { entities: [snippet], targetState: TEAM, conflictResolutions });
  await Promise.all([store.setSnippet(store.getSnippet(snippet)!.clone({ script: "edited" })), moving]);
  assert.partialDeepStrictEqual({ ...store.getSnippet(snippet) }, { script: "edited", ...TEAM });
});

test("a move undoes nothing that its window has not heard of yet, and does not bring back a deleted record", async (t) => {
  const { store, ask, change } = await startVaults(t);
  const { snippet, key } = await makeFullHost(store);
  const conflictResolutions = { resolution: "Move" } as const;
  const moves = [
    (entities: Transferable[]) => ask(moveToVault, { entities, targetState: TEAM, conflictResolutions }),
    (entities: Transferable[]) => change(entities, PERSONAL, withAll),
  ];
  for (const [round, move] of moves.entries()) {
    const shown = store.getSnippet(snippet)!;
    await store.setSnippet(shown.clone({ script: `synced ${round}` }));
    if (round === 0) await store.deleteSshKey(key);
    await move([shown, key]);
    assert.deepEqual([store.getSnippet(snippet)!.script, store.getSshKeys()], [`synced ${round}`, []]);
  }
});

test("a group leaves a parent that stays, and a host keeps its credentials mode between the team's vaults", async (t) => {
  const { store, change } = await startVaults(t);
  const parent = new Group({ label: "parent" });
  await store.setGroup(parent);
  const { group, host } = await makeFullHost(store);
  await store.setGroup(group.clone({ parent_group: parent }));
  await change([store.getGroup(group)!], TEAM, {
    ...withAll,
    resolve_port_forwarding_conflicts: "Remove",
  });
  assert.deepEqual([store.getGroup(group)!.parent_group, store.getGroup(parent)!.is_shared], [null, false]);
  assert.deepEqual((await change([store.getGroup(group)!], OTHER, withAll)).asked, [
    "resolve_conflicts snippet key jump",
  ]);
  assert.equal(store.getHost(host)!.credentials_mode, "credentials_sharing");
  assert.match(textIn(store, OTHER), /own password/);
});

test("an edit made while a question is open goes along", async (t) => {
  const { store, change } = await startVaults(t);
  const { jump } = await makeFullHost(store);
  const select_credentials_mode = async () => {
    await store.setHost(store.getHost(jump)!.clone({ label: "edited" }));
    return "no_credentials_sharing";
  };
  const { changed } = await change([jump], TEAM, { ...withAll, select_credentials_mode });
  assert.deepEqual(
    changed.map((host) => [(host as Host).label, host.is_shared]),
    [["edited", true]],
  );
});
