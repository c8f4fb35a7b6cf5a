import assert from "node:assert/strict";
import { test } from "node:test";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { Identity } from "#shared/records/identity.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { entities, patchEntities } from "#shared/state/entities.ts";
import type { Store } from "../storage/store.ts";
import { actAtRandom, drawNumbers, makeHost } from "../storage/test-actions.ts";
import { TestCloud } from "../storage/test-cloud.ts";
import { syncOptions, TestDevice } from "../storage/test-device.ts";
import { takeAllRecords, takeChangedRecords } from "./record-lists.ts";

/** Changes one of the records that hosts embed, or that embed hosts. */
async function changeRelated(store: Store, draw: (below: number) => number): Promise<void> {
  const pick = <Kind>(list: readonly Kind[]): Kind | undefined => list[draw(list.length)];
  const label = `${draw(1_000_000)}`;
  const [host, other, key] = [
    pick(store.getHosts())?.clone(),
    pick(store.getHosts()),
    pick(store.getSshKeys()),
  ];
  const identity = store.getIdentity(
    pick(store.identitiesRepository.filterWithProperty("is_visible", true))?.attributes ?? {},
  );
  const snippet = store.getSnippet(pick([...store.collections.snippets.models])?.attributes ?? {});
  const inPackage = store.getSnippetsPackage(
    pick([...store.collections.snippets_packages.models])?.attributes ?? {},
  );
  const configure = (settings: object) =>
    host && store.setHost(host.clone({ ssh_config: { ...host.ssh_config, ...settings } }));
  const actions = [
    () =>
      store.setSshKey(
        new SshKey({
          ...key,
          label,
          private_key: label,
          certificates: draw(2) ? [{ certificate: label }] : key?.certificates,
        }),
      ),
    () => key && store.setSshKey(key.clone({ certificates: [] })),
    () => key && draw(3) === 0 && store.deleteSshKey(key),
    () => store.setIdentity(new Identity({ ...identity, is_visible: true, username: label, ssh_key: key })),
    () => store.setSnippetsPackage(new SnippetsPackage({ ...(draw(2) ? inPackage : {}), label })),
    () => store.setSnippet(new Snippet({ ...(draw(2) ? snippet : {}), label, package: inPackage })),
    () => snippet && store.setSnippet(snippet.clone({ targetHosts: other ? [other] : [] })),
    () => configure({ identity }),
    () => configure({ startup_snippet: snippet }),
    () => configure({ proxy: { hostname: label, identity } }),
    () => other && configure({ host_chain: draw(3) ? { hosts_chain: [other] } : null }),
    () => host && store.setHost(host.clone({ tags: [`${draw(3)}`] })),
    () => store.tagsRepository.upsertBy({ previousValue: `${draw(3)}`, newValue: `${draw(3)}` }, () => true),
    () => host && store.setPortForwardingRule(new PortForwardingRule({ label, host })),
    () =>
      host && store.setHostLatestActivity(new HostLatestActivity({ host, latest_used_identity: identity })),
  ];
  await actions[draw(actions.length)]!();
}

test("whatever is changed or synced, the published changes add up to the stored records", async (t) => {
  const cloud = new TestCloud(t);
  const devices = await Promise.all(
    ["one", "two"].map((name) => TestDevice.open(t, name, cloud, syncOptions("v5"))),
  );
  const states = devices.map(({ store }) => entities(undefined, takeAllRecords(store)));
  const draw = drawNumbers(7);
  for (let step = 0; step < 900; step++) {
    const index = draw(2);
    const device = devices[index]!;
    const { store } = device;
    if (draw(8) === 0) await device.sync();
    else if (draw(2) === 0) await changeRelated(store, draw);
    else await actAtRandom(store, draw, { isInTeam: false });
    const action = takeChangedRecords(store);
    if (action) states[index] = entities(states[index], action);
    assert.deepEqual(states[index], entities(undefined, takeAllRecords(store)), `step ${step}`);
  }
});

test("saving one host, and the sync that carries it, publish that host alone", async (t) => {
  const device = await TestDevice.open(t, "one", new TestCloud(t), syncOptions("v5"));
  const { store } = device;
  for (const label of ["one", "two", "three"]) await store.setHost(makeHost(label));
  await device.sync();
  takeAllRecords(store);
  const publishedHosts = () => {
    const action = takeChangedRecords(store)!;
    assert.ok(patchEntities.match(action));
    return action.payload.hosts?.changed.map(({ label }) => label);
  };
  await store.setHost(store.getHosts()[1]!.clone({ label: "edited" }));
  assert.deepEqual(publishedHosts(), ["edited"]);
  await device.sync();
  assert.deepEqual(publishedHosts(), ["edited"]);
  await device.sync();
  assert.equal(takeChangedRecords(store), undefined);
});
