import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { leaveGroup } from "#shared/records/leave-group.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { PERSONAL_VAULT_TARGET_STATE as PERSONAL, type VaultConfig } from "#shared/records/vault.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { drawNumbers, makeHost } from "../storage/test-actions.ts";
import { TestCloud } from "../storage/test-cloud.ts";
import { describeRecords, syncOptions, TEAM_VAULT, TestDevice } from "../storage/test-device.ts";
import { moveRecords } from "./test-moves.ts";

async function openDevices(t: TestContext, beforeSync = () => {}) {
  const cloud = new TestCloud(t);
  const [here, there] = [
    await TestDevice.open(t, "here", cloud, syncOptions("v5")),
    await TestDevice.open(t, "there", cloud, syncOptions("v5")),
  ];
  const settle = async () => {
    for (const device of [here, there, here, there, here, there]) {
      beforeSync();
      await device.sync();
    }
  };
  return { here, there, settle };
}

test("a host keeps its password when its move breaks off half-way and another device saves it meanwhile", async (t) => {
  for (const edit of [{ label: "saved again" }, { ssh_config: { port: 2200 } }]) {
    const { here, there, settle } = await openDevices(t);
    const host = ({ store }: TestDevice) => store.getHosts()[0]!;
    await here.store.setHost(makeHost("host"));
    await settle();
    await moveRecords(there.store, TEAM_VAULT, [host(there)]);
    await here.store.setHost(host(here).clone({ label: "renamed" }));
    await here.sync();
    await there.sync({ isAnswerLost: true });
    await here.sync();
    const ssh_config = { ...host(here).ssh_config, ...edit.ssh_config };
    await here.store.setHost(host(here).clone({ ...edit, ssh_config }));
    await settle();
    for (const device of [here, there]) {
      const { is_shared, ssh_config } = host(device);
      assert.deepEqual([is_shared, ssh_config?.identity?.password], [true, "secret of a host"]);
    }
  }
});

test("a host keeps what it logs in with when one device takes it out of a group that another one moves", async (t) => {
  const place = { ...TEAM_VAULT, credentials_mode: "credentials_sharing" } as const;
  const identity = { is_visible: false, username: "root", password: "secret of a group" };
  for (const isMoveFirst of [false, true]) {
    const { here, there, settle } = await openDevices(t);
    const group = new Group({ ...place, ssh_config: { identity } });
    await here.store.setGroup(group);
    await here.store.setHost(new Host({ ...place, group, ssh_config: {} }));
    await settle();
    const host = there.store.getHosts()[0]!;
    leaveGroup(host, host.group);
    await there.store.setHost(host);
    await moveRecords(here.store, PERSONAL, here.store.getGroups());
    await (isMoveFirst ? here : there).sync();
    await settle();
    for (const { store } of [here, there]) {
      const [{ is_shared }, login] = [
        store.getHosts()[0]!,
        store.getHosts()[0]!.getMergedSshConfig().identity,
      ];
      assert.deepEqual([is_shared, login.password], [false, "secret of a group"], `${isMoveFirst}`);
    }
  }
});

test("a rule that names a host elsewhere moves without one, and stays when that host moves", async (t) => {
  const { store } = (await openDevices(t)).here;
  const place = { is_shared: true, encrypted_with: 8 };
  const host = new Host({ ...TEAM_VAULT, label: "host" });
  await store.setHost(host);
  for (const label of ["moved", "left"])
    await store.setPortForwardingRule(new PortForwardingRule({ ...place, label, host }));
  await moveRecords(store, PERSONAL, [store.getPortForwardingRules()[0]!]);
  await moveRecords(store, PERSONAL, store.getHosts());
  const labelsOf = (records: { label: string; is_shared: boolean }[]) =>
    records.map(({ label, is_shared }) => [label, is_shared]);
  assert.deepEqual(labelsOf(store.getHosts()), [["host", false]]);
  assert.deepEqual(labelsOf(store.getPortForwardingRules()), [
    ["moved", false],
    ["left", true],
  ]);
});

test("a host keeps its login when two devices move it to different vaults and one of them has to sync anew", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const service = await startTestCloud(t);
  const { owner: here } = await startTeam(t, service);
  await here.createVault("Other", [here, "Editor"]);
  const identity = { is_visible: false, username: "root", password: "secret of a group" };
  const group = new Group({ ssh_config: { identity } });
  await here.store.setGroup(group);
  for (const label of ["host", "deleted"])
    await here.store.setHost(new Host({ label, group, ssh_config: {} }));
  await here.sync();
  const there = await Teammate.signIn(t, service, here.email);
  const find = ({ store }: Teammate, name: string) => store.getHosts().find(({ label }) => label === name)!;
  // The service refuses a push with a new login of a deleted host.
  await moveRecords(here.store, here.inVault("Team"), [find(here, "host"), find(here, "deleted")]);
  t.mock.timers.setTime(Date.now() + 60_000);
  await moveRecords(there.store, there.inVault("Other"), [find(there, "host")]);
  await there.store.deleteHosts([find(there, "deleted")]);
  await there.sync();
  for (const device of [here, there]) await device.sync();
  for (const device of [here, there]) {
    const { encrypted_with, ssh_config } = find(device, "host");
    const { encrypted_with: key } = here.inVault("Other");
    assert.deepEqual([encrypted_with, ssh_config?.identity?.password], [key, "secret of a group"]);
  }
});

test("a Keychain identity stays its team's though a host that has got it meanwhile is moved away", async (t) => {
  const { here, there, settle } = await openDevices(t);
  const identity = new Identity({ ...TEAM_VAULT, is_visible: true, username: "deploy", password: "secret" });
  await here.store.setIdentity(identity);
  await here.store.setHost(
    new Host({ ...TEAM_VAULT, credentials_mode: "credentials_sharing", ssh_config: {} }),
  );
  await settle();
  const { store } = there;
  const host = store.getHosts()[0]!;
  const ssh_config = {
    ...host.ssh_config,
    identity: store.getIdentity({ id: here.store.getIdentity(identity)!.id }),
  };
  await store.setHost(host.clone({ label: "renamed", ssh_config }));
  await there.sync();
  await moveRecords(here.store, PERSONAL, here.store.getHosts());
  await settle();
  assert.equal(here.store.getHosts()[0]!.is_shared, false);
  const { id } = here.store.getIdentity(identity)!;
  for (const device of [here, there]) assert.equal(device.store.getIdentity({ id })?.is_shared, true);
});

test("a host keeps its login, and another one stays deleted, when a move to another team vault waits to be merged", async (t) => {
  const service = await startTestCloud(t);
  const { owner: here } = await startTeam(t, service);
  await here.createVault("Other", [here, "Editor"]);
  for (const label of ["host", "deleted"])
    await here.store.setHost(makeHost(label).clone(here.inVault("Team")));
  await here.sync();
  const [there, third] = [
    await Teammate.signIn(t, service, here.email),
    await Teammate.signIn(t, service, here.email),
  ];
  const host = ({ store }: Teammate) => store.getHosts()[0]!;
  const setPort = (device: Teammate, port: number) => {
    const { ssh_config } = host(device);
    return device.store.setHost(host(device).clone({ ssh_config: { ...ssh_config, port } }));
  };
  await setPort(here, 2200);
  await here.store.setHost(here.store.getHosts()[1]!.clone({ address: "192.0.2.2" }));
  await here.sync();
  await moveRecords(there.store, there.inVault("Other"), [host(there)]);
  // The service puts this off with the move.
  await there.store.deleteHosts([there.store.getHosts()[1]!]);
  service.answerNext("sync", "lost");
  await assert.rejects(there.sync());
  await third.sync();
  await setPort(third, 2201);
  for (const device of [third, there, here, third]) await device.sync();
  for (const device of [here, there, third]) {
    assert.equal(device.store.getHosts().length, 1);
    const { encrypted_with, ssh_config } = host(device);
    assert.deepEqual(
      [encrypted_with, ssh_config?.port, ssh_config?.identity?.password],
      [here.inVault("Other").encrypted_with, 2201, "secret of a host"],
    );
  }
});

test("a host keeps its login when two devices move it, one of them into the personal vault", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const service = await startTestCloud(t);
  const { owner: here } = await startTeam(t, service);
  await here.createVault("Other", [here, "Editor"]);
  const there = await Teammate.signIn(t, service, here.email);
  for (const isPersonalFirst of [false, true]) {
    for (const order of [
      [here, there],
      [there, here],
    ]) {
      const label = `${isPersonalFirst}, ${order.indexOf(here)}`;
      const place = { ...here.inVault("Team"), credentials_mode: "credentials_sharing" } as const;
      await here.store.setHost(makeHost(label).clone(place));
      for (const device of [here, there]) await device.sync();
      const find = ({ store }: Teammate) => store.getHosts().find((host) => host.label === label)!;
      const moves = [
        () => moveRecords(here.store, PERSONAL, [find(here)]),
        () => moveRecords(there.store, there.inVault("Other"), [find(there)]),
      ];
      for (const move of isPersonalFirst ? moves : moves.toReversed()) {
        t.mock.timers.setTime(Date.now() + 60_000);
        await move();
      }
      for (const device of [...order, here, there, here]) await device.sync();
      for (const device of [here, there]) {
        const { is_shared, ssh_config } = find(device);
        assert.deepEqual(
          [is_shared, ssh_config?.identity?.password],
          [isPersonalFirst, "secret of a host"],
          label,
        );
      }
    }
  }
});

test("a host keeps its login and its tag when one device takes it out of the team while another moves it there and back", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const service = await startTestCloud(t);
  const { owner: here, add } = await startTeam(t, service);
  const bob = await add("bob");
  await here.createVault("Other", [here, "Editor"]);
  const there = await Teammate.signIn(t, service, here.email);
  for (const between of [null, there]) {
    const label = between ? "sent in between" : "taken out first";
    const place = { ...here.inVault("Team"), credentials_mode: "credentials_sharing" } as const;
    await here.store.setHost(makeHost(label).clone(place));
    for (const device of [here, there]) await device.sync();
    const find = ({ store }: Teammate) => store.getHosts().find((host) => host.label === label)!;
    const move = (device: Teammate, vault: VaultConfig) => {
      t.mock.timers.setTime(Date.now() + 60_000);
      return moveRecords(device.store, vault, [find(device)]);
    };
    await move(here, PERSONAL);
    if (!between) await here.sync();
    await move(there, there.inVault("Other"));
    await between?.sync();
    await move(there, there.inVault("Team"));
    for (const device of [here, there, here, there, bob]) await device.sync();
    for (const device of [here, there, bob]) {
      const { is_shared, ssh_config, tags } = find(device);
      const seen = [is_shared, ssh_config?.identity?.password, tags];
      assert.deepEqual(seen, [true, "secret of a host", ["eu"]], label);
    }
  }
});

test("a host keeps its login when two devices share it at once, and then both move it on", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const service = await startTestCloud(t);
  const { owner: here } = await startTeam(t, service);
  for (const name of ["One", "Two"]) await here.createVault(name, [here, "Editor"]);
  const there = await Teammate.signIn(t, service, here.email);
  await here.store.setHost(makeHost("host"));
  for (const device of [here, there]) await device.sync();
  const move = (device: Teammate, vault: string) => {
    t.mock.timers.setTime(Date.now() + 60_000);
    return moveRecords(device.store, device.inVault(vault), device.store.getHosts());
  };
  await move(here, "One");
  await move(there, "Team");
  for (const device of [there, here]) await device.sync();
  await move(here, "One");
  await move(there, "Two");
  for (const device of [there, here, there]) await device.sync();
  for (const { store } of [here, there])
    assert.equal(store.getHosts()[0]?.ssh_config?.identity?.password, "secret of a host");
});

test("a host has the login, or that of its proxy, which one device chooses while another moves it", async (t) => {
  // Which of two edits is the later one must not depend on the machine.
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const service = await startTestCloud(t);
  const { owner: here } = await startTeam(t, service);
  await here.createVault("Other", [here, "Editor"]);
  const there = await Teammate.signIn(t, service, here.email);
  const place = { ...here.inVault("Team"), credentials_mode: "credentials_sharing" } as const;
  const keychain = new Identity({ ...place, is_visible: true, username: "deploy", password: "Keychain" });
  await here.store.setIdentity(keychain);
  const typed = (password: string) => new Identity({ is_visible: false, username: "root", password });
  const changes: [name: string, former: () => Identity | null, chosen: () => object, password?: string][] = [
    ["first", () => null, () => ({ identity: typed("new") }), "new"],
    ["of a proxy", () => null, () => ({ proxy: { hostname: "proxy", identity: typed("new") } }), "new"],
    ["other", () => typed("former"), () => ({ identity: typed("new") }), "new"],
    ["not from the Keychain", () => keychain, () => ({ identity: typed("new") }), "new"],
    ["none", () => keychain, () => ({ identity: null })],
  ];
  for (const [name, former, chosen, password] of changes) {
    for (const isMoveFirst of [false, true]) {
      const label = `${name}, ${isMoveFirst ? "moved" : "chosen"} first`;
      await here.store.setHost(new Host({ ...place, label, ssh_config: { identity: former() } }));
      for (const device of [here, there]) await device.sync();
      const find = ({ store }: Teammate) => store.getHosts().find((host) => host.label === label)!;
      const passMinute = () => t.mock.timers.setTime(Date.now() + 60_000);
      const choose = async () => {
        passMinute();
        const ssh_config = { ...find(there).ssh_config, ...chosen() };
        await there.store.setHost(find(there).clone({ ssh_config }));
        await there.sync();
      };
      if (!isMoveFirst) await choose();
      passMinute();
      await moveRecords(here.store, here.inVault("Other"), [find(here)]);
      await here.sync();
      if (isMoveFirst) await choose();
      for (const device of [here, there]) await device.sync();
      for (const device of [here, there]) {
        const { encrypted_with, ssh_config } = find(device);
        const login = ssh_config?.identity ?? ssh_config?.proxy?.identity;
        const { encrypted_with: key } = here.inVault("Other");
        assert.deepEqual(
          [encrypted_with, login?.password, login?.encrypted_with],
          [key, password, password && key],
          label,
        );
      }
    }
  }
});

test("a host keeps the jump host, and a key the certificate, which one device gives it before another sends its move", async (t) => {
  const { here, there, settle } = await openDevices(t);
  await here.store.setSshKey(new SshKey({ ...TEAM_VAULT, label: "key", private_key: "k" }));
  for (const label of ["jump", "host"])
    await here.store.setHost(new Host({ ...TEAM_VAULT, label, ssh_config: {} }));
  await settle();
  const recordsOf = ({ store }: TestDevice) => {
    const [jump, host] = ["jump", "host"].map((name) => store.getHosts().find(({ label }) => label === name));
    return { jump: jump!, host: host!, key: store.getSshKeys()[0]! };
  };
  const { jump, host, key } = recordsOf(there);
  const ssh_config = { ...host.ssh_config, host_chain: { hosts_chain: [jump] } };
  await there.store.setHost(host.clone({ ssh_config }));
  await there.store.setSshKey(key.clone({ certificates: [{ certificate: "c" }] }));
  await there.sync();
  await moveRecords(here.store, PERSONAL, [recordsOf(here).host, recordsOf(here).key]);
  await settle();
  for (const device of [here, there]) {
    const { host, key } = recordsOf(device);
    const path = device.store.getConnectionPath(host).map(({ label }) => label);
    assert.deepEqual([host.is_shared, path], [false, ["jump", "host"]]);
    assert.deepEqual([key.is_shared, key.certificates.length], [false, 1]);
  }
});

test("a host keeps the jump host that the device which moves it has chosen, whatever another one chose before", async (t) => {
  const { here, there, settle } = await openDevices(t);
  for (const label of ["first", "second", "host"])
    await here.store.setHost(new Host({ ...TEAM_VAULT, label, address: label, ssh_config: {} }));
  await settle();
  const find = ({ store }: TestDevice, name: string) => store.getHosts().find(({ label }) => label === name)!;
  const choose = (device: TestDevice, jump: string) => {
    const host = find(device, "host");
    const ssh_config = { ...host.ssh_config, host_chain: { hosts_chain: [find(device, jump)] } };
    return device.store.setHost(host.clone({ ssh_config }));
  };
  await choose(there, "first");
  await there.sync();
  await choose(here, "second");
  await moveRecords(here.store, PERSONAL, [find(here, "host")]);
  await settle();
  for (const device of [here, there]) {
    const [jump] = device.store.getConnectionPath(find(device, "host"));
    assert.equal(jump!.address, "second");
  }
});

test("a host keeps a jump host that the device which sends it cannot see any more", async (t) => {
  const { here, there, settle } = await openDevices(t);
  const jump = new Host({ label: "jump", address: "192.0.2.1" });
  await here.store.setHost(jump);
  await here.store.setHost(new Host({ label: "host", ssh_config: { host_chain: { hosts_chain: [jump] } } }));
  await settle();
  const { hosts, host_chains } = there.store.collections;
  const { id } = here.store.getHost(jump)!;
  hosts.hardDestroy([hosts.findByRemoteId(id!)!]);
  host_chains.markAsUpdateFailed({ vaultKeyIds: new Set() });
  await settle();
  const host = here.store.getHosts().find(({ label }) => label === "host")!;
  assert.deepEqual(
    host.ssh_config?.host_chain?.hosts_chain.map(({ label }) => label),
    ["jump"],
  );
});

test("a group or package of one device holds nothing that another has moved to a team, and is deleted without it", async (t) => {
  const { here, there, settle } = await openDevices(t);
  await here.store.setGroup(new Group({ label: "outer" }));
  await here.store.setGroup(new Group({ label: "inner" }));
  await here.store.setHost(makeHost("host"));
  const snippets = new SnippetsPackage({ label: "package" });
  await here.store.setSnippetsPackage(snippets);
  await here.store.setSnippet(new Snippet({ label: "snippet" }));
  await settle();
  const recordsOf = ({ store }: TestDevice) => {
    const [outer, inner] = ["outer", "inner"].map((name) =>
      store.getGroups().find(({ label }) => label === name),
    );
    return {
      outer: outer!,
      inner: inner!,
      host: store.getHosts()[0]!,
      snippet: store.getSnippet({ local_id: 1 })!,
    };
  };
  const theirs = recordsOf(there);
  await moveRecords(there.store, TEAM_VAULT, [theirs.inner, theirs.host, theirs.snippet]);
  const { outer, inner, host, snippet } = recordsOf(here);
  await here.store.setGroup(inner.clone({ parent_group: outer }));
  await here.store.setHost(host.clone({ group: outer }));
  await here.store.setSnippet(snippet.clone({ package: snippets }));
  await settle();
  for (const device of [here, there]) {
    const { inner, host, snippet } = recordsOf(device);
    assert.deepEqual([inner.parent_group, host.group, snippet.package], [null, null, null]);
    assert.deepEqual(
      [inner, host, snippet].map(({ is_shared }) => is_shared),
      [true, true, true],
    );
  }
  assert.deepEqual(here.store.getChildrenSnippets(snippets), []);
  await here.store.deleteGroup(outer);
  await settle();
  for (const { store } of [here, there]) {
    assert.deepEqual([store.getHosts().length, store.getGroups().map(({ label }) => label)], [1, ["inner"]]);
  }
});

/** With each of these, a password was lost once. */
const seeds = [69, 87, 104, 132, 140, 170, 199, 248];

test("hosts keep their passwords while two devices move and edit them and many answers are lost", async (t) => {
  for (const seed of seeds) {
    await t.test(`seed ${seed}`, async (run) => {
      const draw = drawNumbers(seed);
      // Each step takes a minute: which of two edits is the later one must not depend on the machine.
      let now = Date.UTC(2026, 0);
      run.mock.timers.enable({ apis: ["Date"], now });
      const passMinute = () => {
        now += 60_000;
        run.mock.timers.setTime(now);
      };
      const { here, there, settle } = await openDevices(run, passMinute);
      const group = new Group({ label: "group" });
      await here.store.setGroup(group);
      const labels = ["one", "two", "three"];
      for (const label of labels) await here.store.setHost(makeHost(label, draw(2) ? group : null));
      await settle();

      for (let step = 0; step < 25; step++) {
        passMinute();
        const device = draw(2) ? here : there;
        const { store } = device;
        const host = store.getHosts()[draw(labels.length)]!;
        const [vault, isAnswerLost] = [draw(2) ? TEAM_VAULT : PERSONAL, draw(3) === 0];
        const actions = [
          () => store.setHost(host.clone({ address: `${step}` })),
          () => store.setHost(host.clone({ ssh_config: { ...host.ssh_config, port: step } })),
          () => moveRecords(store, vault, [host]),
          () => moveRecords(store, vault, store.getGroups()),
          () => device.sync({ isAnswerLost }),
          () => device.sync({ isAnswerLost }),
        ];
        await actions[draw(actions.length)]!();
      }
      await settle();
      assert.deepEqual(describeRecords(there.store), describeRecords(here.store));
      const passwords = here.store
        .getHosts()
        .map(({ label, ssh_config }) => [label, ssh_config?.identity?.password]);
      assert.deepEqual(
        passwords,
        labels.map((label) => [label, "secret of a host"]),
      );
    });
  }
});
