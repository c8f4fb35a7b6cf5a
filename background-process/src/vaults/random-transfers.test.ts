import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { moveToVault } from "#shared/actions/vaults.ts";
import { Group } from "#shared/records/group.ts";
import { Identity } from "#shared/records/identity.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { PERSONAL_VAULT_TARGET_STATE as PERSONAL, sameVault } from "#shared/records/vault.ts";
import { toggleSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { unmarshalEntity } from "#shared/vaults/transfer.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { takeAllRecords } from "../records/record-lists.ts";
import { referencesIn } from "../storage/relations/reference.ts";
import { collectionNames, relationsOf } from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";
import { drawNumbers, makeHost } from "../storage/test-actions.ts";
import { dump } from "./test-rows.ts";
import { TransferCopiesStore } from "./transfer/transfer-copies-store.ts";
import { serveVaultChanges } from "./vault-change-requests.ts";
import { copyEntitiesToVault } from "./vault-transfers.ts";

const credentialsModes = ["credentials_sharing", "no_credentials_sharing"] as const;

/** The rows in a form that is the same on every device: with the service's ids in place of local ones. */
function describeRows(store: Store, isCompared: (row: Record<string, unknown>) => boolean) {
  const fields = ["name", "id", "label", "username", "password", "private_key", "script", "credentials_mode"];
  return dump(store)
    .filter(isCompared)
    .map((row) => {
      const targets = Object.entries(relationsOf[row.name as (typeof collectionNames)[number]]).map(
        ([relation, into]) =>
          referencesIn(row[relation]).map(
            (reference) => store.collections[into].findById(reference)?.attributes.id,
          ),
      );
      return JSON.stringify([fields.map((field) => row[field] || null), row.encrypted_with ?? null, targets]);
    })
    .sort();
}

for (const isSyncingKeys of [true, false]) {
  const title = `after random moves and copies with key sync ${isSyncingKeys ? "on" : "off"}`;
  test(`${title}, references lead into the right vault, and other devices have the same records`, (t) =>
    moveAndCopyAtRandom(t, isSyncingKeys));
}

async function moveAndCopyAtRandom(t: TestContext, isSyncingKeys: boolean) {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service);
  const teammate = await add("bob");
  await owner.createVault("Other", [owner, "Editor"], [teammate, "Member"]);
  await owner.ask(toggleSyncKeysAndIdentities, isSyncingKeys);
  await teammate.catchUp();
  const second = await Teammate.signIn(t, service, owner.email);
  const {
    store,
    facade,
    device: { runner },
  } = owner;
  runner.run(serveVaultChanges, { store, settings: facade.settings });
  const [TEAM, OTHER] = [owner.inVault("Team"), owner.inVault("Other")];
  const draw = drawNumbers(isSyncingKeys ? 12 : 11);
  const pick = <Kind>(list: readonly Kind[]): Kind | undefined => list[draw(list.length + 1)];
  const snippetsPackage = new SnippetsPackage({ label: "package" });
  await Promise.all([
    store.setSnippetsPackage(snippetsPackage),
    store.setKnownHost(new KnownHost({ hostnames: "known", key: "k" })),
  ]);
  const [snippets, identities]: [Snippet[], Identity[]] = [[], []];
  for (let count = 0; count < 4; count++) {
    await store.setSshKey(new SshKey({ label: `key ${count}`, private_key: `${count}` }));
    identities.push(
      new Identity({ is_visible: true, username: `${count}`, ssh_key: pick(store.getSshKeys()) }),
    );
    snippets.push(
      new Snippet({ label: `${count}`, script: "ls", package: draw(2) ? snippetsPackage : null }),
    );
    await Promise.all([store.setIdentity(identities.at(-1)!), store.setSnippet(snippets.at(-1)!)]);
    await store.setGroup(
      new Group({
        label: `${count}`,
        parent_group: pick(store.getGroups()),
        ssh_config: { identity: pick(identities) },
      }),
    );
  }
  for (let count = 0; count < 12; count++) await store.setHost(makeHost(`${count}`, pick(store.getGroups())));
  for (const host of store.getHosts()) {
    const other = draw(3) === 0 && pick(store.getHosts());
    const host_chain = other ? { hosts_chain: [other] } : null;
    const own = draw(2) ? { identity: pick(identities), startup_snippet: pick(snippets) } : {};
    await store.setHost(host.clone({ ssh_config: { ...host.ssh_config, ...own, host_chain } }));
    if (draw(4) === 0) await store.setPortForwardingRule(new PortForwardingRule({ label: "rule", host }));
  }
  await store.setSnippet(snippets[0]!.clone({ targetHosts: store.getHosts().slice(0, 2) }));

  const services = {
    store,
    settings: facade.settings,
    copiesStorage: new TransferCopiesStore(),
  };
  const sameVaultRelations = [
    "group",
    "parent_group",
    "host",
    "package",
    "startup_snippet",
    "hosts_chain",
    "tag",
    "snippet",
    "proxycommand",
  ];
  for (let step = 0; step < 80; step++) {
    const {
      hosts,
      groups,
      snippets,
      snippetsPackages,
      sshKeys,
      identities,
      portForwardingRules,
      knownHosts,
    } = takeAllRecords(store).payload;
    const lists = [
      hosts!,
      hosts!,
      groups!,
      snippets!,
      snippetsPackages!,
      sshKeys!,
      identities!.filter(({ is_visible }) => is_visible),
      portForwardingRules!,
      knownHosts!,
    ];
    const targetState = { ...[PERSONAL, TEAM, OTHER][draw(3)]!, credentials_mode: credentialsModes[draw(2)] };
    const entities = [0, 1]
      .flatMap(() => pick<object>(lists[draw(lists.length)]!) ?? [])
      .map(unmarshalEntity)
      .filter((record) => !sameVault(record, targetState));
    await owner.sync();
    const before = dump(store);
    if (draw(4) === 0 && hosts!.length < 80) {
      await runner.run(copyEntitiesToVault, services, entities, targetState).toPromise();
      const after = new Set(dump(store).map((row) => JSON.stringify(row)));
      assert.deepEqual(
        before.filter((row) => !after.has(JSON.stringify(row))),
        [],
        `step ${step}: a copy changes no original`,
      );
    } else {
      const conflictResolutions = {
        resolution: draw(2) ? "Copy" : "Move",
        pfRuleResolution: draw(9) ? "Move" : "Remove",
      } as const;
      const moved = await owner.ask(moveToVault, { entities, targetState, conflictResolutions });
      assert.ok(
        moved.entities.length === entities.length &&
          moved.entities.every((record) => sameVault(record, targetState)),
      );
    }
    for (const name of collectionNames) {
      for (const { attributes: row } of store.collections[name].models) {
        for (const [relation, into] of Object.entries(relationsOf[name])) {
          for (const reference of referencesIn(row[relation])) {
            const target = store.collections[into].findById(reference)?.attributes;
            assert.ok(target, `step ${step}: ${name}.${relation} leads nowhere`);
            const mustMatch = sameVaultRelations.includes(relation) || name.endsWith("_shared");
            assert.ok(
              !mustMatch || sameVault(row, target),
              `step ${step}: ${name}.${relation} leads into another vault`,
            );
          }
        }
      }
    }
    if (draw(3) > 0) continue;
    await owner.sync();
    await Promise.all([second.sync(), teammate.sync()]);
    const isShared = (row: object) => !sameVault(row, PERSONAL);
    const isSynced = isSyncingKeys ? () => true : isShared;
    assert.deepEqual(describeRows(second.store, isSynced), describeRows(store, isSynced), `step ${step}`);
    assert.deepEqual(
      describeRows(teammate.store, () => true),
      describeRows(store, isShared),
      `step ${step}`,
    );
  }
}
