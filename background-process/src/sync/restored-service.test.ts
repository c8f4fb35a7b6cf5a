import assert from "node:assert/strict";
import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { logout, type UnsentData } from "#shared/actions/account.ts";
import { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { sameVault, vaultKeyOf } from "#shared/records/vault.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { freePort } from "#testing/free-port.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startCloudService } from "../../../cloud-service/start-cloud-service.ts";
import { syncedCollectionNames } from "../storage/schema/collection-definitions.ts";
import { drawNumbers, makeHost } from "../storage/test-actions.ts";
import { describeRecords } from "../storage/test-device.ts";

const ROUNDS = Number(process.env.ROUNDS ?? 4);
const STEPS = Number(process.env.STEPS ?? 40);
const PERSONAL = { is_shared: false, encrypted_with: null, credentials_mode: null };

/** The service, in this process and by its clock, with a backup of its data. */
async function startService(t: TestContext) {
  const [folder, backup] = [temporaryFolder(t), temporaryFolder(t)].map((each) => join(each, "cloud"));
  // A port that the system picks could be given to somebody else while the service is down.
  const port = await freePort();
  const start = () => startCloudService({ folder: folder!, port, loopbackCandidatesOnly: true });
  let service = await start();
  const { address } = service;
  t.after(() => service.close());
  const copy = async (from: string, to: string) => {
    await service.close();
    rmSync(to, { recursive: true, force: true });
    cpSync(from, to, { recursive: true });
    service = await start();
  };
  return {
    address,
    readMails: () => service.readMails(),
    backUp: () => copy(folder!, backup!),
    putBack: () => copy(backup!, folder!),
    /** The service saves what it gets meanwhile, but its answers never arrive. */
    async loseAnswers(work: () => Promise<unknown>) {
      const operations = ["sync", "getDataSync"];
      for (const operation of operations) service.answerNext(operation, "lost", "lost", "lost");
      await assert.rejects(work);
      for (const operation of operations) service.answerNext(operation);
    },
  };
}

/** Each edit writes a higher number into one field of a host, which keeps its address. */
type Numbers = Record<"label" | "port", number>;
const numbersOf = ({ label, ssh_config }: Host): Numbers => ({
  label: Number(label),
  port: Number(ssh_config?.port),
});

const unsentOf = ({ store }: Teammate) =>
  syncedCollectionNames.flatMap((name) =>
    [...store.collections[name].delayedModels].map(({ attributes }) => ({ ...attributes, name })),
  );

function describeShared({ store }: Teammate, leftOut = new Set<number | undefined>()) {
  const isCompared = (row: Placed & { id?: number }) => vaultKeyOf(row) !== null && !leftOut.has(row.id);
  return Object.entries(describeRecords(store)).map(([name, rows]) => [
    name,
    Object.fromEntries(Object.entries(rows).filter(([, row]) => isCompared(row as object))),
  ]);
}

test("what only a device still has goes up at the next sync, or is named at a log-out", async (t) => {
  const service = await startService(t);
  const { owner } = await startTeam(t, service);
  const laptop = await Teammate.signIn(t, service, owner.email);
  for (const label of ["old", "moved"]) await owner.store.setHost(makeHost(label));
  await owner.sync();
  await service.backUp();
  await owner.createVault("Prod", [owner, "Editor"]);
  await owner.catchUp();
  const edit = async (device: Teammate, label: string, changes: object) =>
    device.store.setHost(
      device.store
        .getHosts()
        .find((host) => host.label === label)!
        .clone(changes),
    );
  await edit(owner, "old", { address: "192.0.2.2" });
  await edit(owner, "moved", owner.inVault("Prod"));
  await owner.sync();
  await edit(owner, "moved", { address: "192.0.2.4" });
  await owner.store.setHost(makeHost("new"));
  await owner.store.setHost(makeHost("in a lost vault").clone(owner.inVault("Prod")));
  await owner.sync();
  await service.putBack();

  await owner.store.setHost(makeHost("not sent yet").clone(owner.inVault("Prod")));
  await owner.catchUp();
  await laptop.sync();
  const hosts = laptop.store.getHosts().map(({ label, address }) => [label, address]);
  assert.deepEqual(hosts.sort(), [
    ["moved", "192.0.2.4"],
    ["new", "192.0.2.1"],
    ["old", "192.0.2.2"],
  ]);
  // Another edit of what cannot be sent must not pass as sent, either.
  await edit(owner, "in a lost vault", { address: "192.0.2.3" });
  await owner.sync();
  const [unsent] = await owner.ask(logout, {}).then(
    () => [],
    (failure: { unsent: UnsentData }) => failure.unsent,
  );
  assert.deepEqual([unsent?.count, unsent?.singular], [2, "host"]);
});

test("a log-out right after the service was put back sends first what that has lost", async (t) => {
  const service = await startService(t);
  const { owner } = await startTeam(t, service);
  await service.backUp();
  await owner.store.setHost(makeHost("host"));
  await owner.sync();
  await service.putBack();
  await owner.ask(logout, {});
  const laptop = await Teammate.signIn(t, service, owner.email);
  assert.equal(laptop.store.getHosts().length, 1);
});

test("a service that was put back gets the latest settings again, for all devices", async (t) => {
  const service = await startService(t);
  const { owner } = await startTeam(t, service);
  const laptop = await Teammate.signIn(t, service, owner.email);
  await service.backUp();
  const { userSettings } = owner.facade.synchronization;
  await userSettings.push({ synchronize_key: !owner.facade.settings.isSyncingKeys() });
  await service.putBack();
  for (const device of [laptop, owner, laptop, owner]) await device.sync();
  const [ours, theirs] = [owner, laptop].map(({ facade }) => facade.settings.getSettings());
  assert.equal(ours?.synchronize_key, false);
  assert.deepEqual(theirs, ours);
});

test("what a teammate does with a host waits until the service has that in the team again", async (t) => {
  const service = await startService(t);
  const { owner, add } = await startTeam(t, service);
  const bob = await add("bob");
  await owner.store.setHost(makeHost("host"));
  await owner.sync();
  await service.backUp();
  const place = { ...owner.inVault("Team"), credentials_mode: "credentials_sharing" } as const;
  await owner.store.setHost(owner.store.getHosts()[0]!.clone(place));
  for (const device of [owner, bob]) await device.sync();
  await service.putBack();

  const host = bob.store.getHosts()[0]!;
  await bob.store.setPortForwardingRule(
    new PortForwardingRule({ ...bob.inVault("Team"), label: "rule", host }),
  );
  await bob.store.setHost(host.clone({ address: "192.0.2.2", tags: ["eu", "new"] }));
  await bob.store.setHost(makeHost("another").clone(place));
  for (let round = 0; round < 2; round++) await bob.sync();
  assert.equal(bob.store.getHosts().length, 2);
  for (const device of [owner, bob, owner]) await device.sync();
  for (const { store, facade } of [owner, bob]) {
    const hosts = store.getHosts().map(({ label, address, tags, ssh_config }) => {
      return [label, address, tags.toSorted().join(), ssh_config?.identity?.password];
    });
    assert.deepEqual(hosts.sort(), [
      ["another", "192.0.2.1", "eu", "secret of a host"],
      ["host", "192.0.2.2", "eu,new", "secret of a host"],
    ]);
    assert.deepEqual(
      store.getPortForwardingRules().map((rule) => rule.host?.label),
      ["host"],
    );
    assert.equal(facade.store.syncApiService.hasUnsyncedEntities(), false);
  }
});

for (let seed = 1; seed <= ROUNDS; seed++) {
  const name = `after a service was put back, all devices agree on the latest edits that any of them had: seed ${seed}`;
  test(name, async (t) => {
    const draw = drawNumbers(seed + Number(process.env.SEED ?? 0));
    const pick = <Kind>(list: readonly Kind[]): Kind | undefined => list[draw(list.length)];
    const service = await startService(t);
    const { owner, add } = await startTeam(t, service);
    const bob = await add("bob");
    const laptop = await Teammate.signIn(t, service, owner.email);
    const viewer = await add("viewer", "Member");
    const devices = [owner, laptop, bob];
    const team = { ...owner.inVault("Team"), credentials_mode: "credentials_sharing" } as const;
    let now = Date.now();
    t.mock.timers.enable({ apis: ["Date"], now });
    const pass = () => {
      now += 60_000;
      t.mock.timers.setTime(now);
    };
    const log: string[] = [];

    let last = 1000;
    /** What must be there in the end, by the hosts' addresses. */
    const latest = new Map<string, Numbers>();
    /** Of these, another device may have lost an edit or the whole host to a deletion or a move. */
    const unsure = new Set<string>();

    const edit = async ({ store }: Teammate, host: Host, field: keyof Numbers) => {
      const number = ++last;
      const { ssh_config } = host;
      await store.setHost(
        host.clone(
          field === "label" ? { label: `${number}` } : { ssh_config: { ...ssh_config, port: number } },
        ),
      );
      const known = latest.get(host.address!) ?? numbersOf(host);
      latest.set(host.address!, { ...known, [field]: number });
      log.push(`  ${host.address} ${field} ${number}`);
    };
    const act = async (device: Teammate) => {
      const { store } = device;
      const host = pick(store.getHosts())?.clone();
      const place = device !== bob && draw(2) ? PERSONAL : team;
      const group = (vault: object) => pick(store.getGroups().filter((each) => sameVault(each, vault)));
      const actions = [
        () => store.setGroup(new Group({ ...place, label: `${++last}` })),
        async () => {
          const address = `${++last}`;
          const made = makeHost(address, group(place) ?? null).clone({ ...place, address });
          made.ssh_config!.port = last;
          await store.setHost(made);
          latest.set(address, { label: last, port: last });
          log.push(`  ${address} made ${place === team ? "in the team" : ""}`);
        },
        async () => host && edit(device, host, "label"),
        async () => host && edit(device, host, "label"),
        async () => host && edit(device, host, "port"),
        async () => host && store.setHost(host.clone({ group: group(host) ?? null })),
        async () => {
          if (!host || device === bob || sameVault(host, place)) return;
          if (place === PERSONAL) unsure.add(host.address!);
          log.push(`  ${host.address} moved ${place === team ? "to the team" : "home"}`);
          await store.setHost(host.clone({ ...place, group: null }));
        },
        async () => {
          if (!host || draw(2)) return;
          unsure.add(host.address!);
          log.push(`  ${host.address} deleted`);
          await store.deleteHosts([host]);
        },
      ];
      await actions[draw(actions.length)]!();
    };

    const nameOf = (device: Teammate) => ["viewer", "owner", "laptop", "bob"][devices.indexOf(device) + 1];
    try {
      let hasBackup = false;
      for (let step = 0; step < STEPS; step++) {
        pass();
        const device = pick(devices)!;
        const kind = draw(24);
        if (kind < 2) {
          log.push("backup");
          await service.backUp();
          hasBackup = true;
        } else if (kind < 4 && hasBackup) {
          log.push("put back");
          await service.putBack();
          latest.clear();
          for (const { store } of devices) {
            for (const host of store.getHosts()) {
              const [ours, theirs] = [numbersOf(host), latest.get(host.address!)];
              latest.set(host.address!, {
                label: Math.max(ours.label, theirs?.label ?? 0),
                port: Math.max(ours.port, theirs?.port ?? 0),
              });
            }
          }
        } else if (kind < 11) {
          // A new record is known by its mark when it comes again. A backup that lacks the mark has the record made twice.
          const isAnswerLost = draw(4) === 0 && unsentOf(device).every(({ id }) => id);
          log.push(`${nameOf(device)} syncs${isAnswerLost ? ", but gets no answer" : ""}`);
          if (isAnswerLost) await service.loseAnswers(() => device.sync());
          else await device.sync();
          if (draw(3) === 0) await viewer.sync();
        } else {
          log.push(`${nameOf(device)} acts`);
          await act(device);
        }
      }
      for (let round = 0; round < 4; round++) {
        for (const device of [...devices, viewer]) {
          pass();
          log.push(`${nameOf(device)} syncs in the end`);
          await device.sync();
        }
      }
      for (const device of devices) assert.deepEqual(unsentOf(device), []);
      assert.deepEqual(describeRecords(laptop.store), describeRecords(owner.store));
      assert.deepEqual(describeShared(bob), describeShared(owner));
      // Nobody else has these any more, and a viewer may not send them.
      const leftAlone = new Set(unsentOf(viewer).map(({ id }) => id));
      assert.deepEqual(describeShared(viewer, leftAlone), describeShared(owner));
      const found = new Map(owner.store.getHosts().map((host) => [host.address!, numbersOf(host)]));
      for (const [address, numbers] of latest) {
        if (!unsure.has(address)) assert.deepEqual(found.get(address), numbers, `host ${address}`);
      }
    } catch (error) {
      t.diagnostic(log.join("\n"));
      throw error;
    }
  });
}
