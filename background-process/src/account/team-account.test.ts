import assert from "node:assert/strict";
import { test } from "node:test";
import { startTestCloud } from "../api/test-cloud.ts";
import { InMemoryKeyServer } from "../encryption/in-memory-key-server.ts";
import type { Store } from "../storage/store.ts";
import { makeHost } from "../storage/test-actions.ts";
import { email, password, TestDevice } from "./test-account.ts";

const BOB = 1000;
const inTeamVault = { is_shared: true, encrypted_with: null };

/** Adds team data to the service's responses. */
function joinTeam({ facade }: TestDevice, server: InMemoryKeyServer, userId: number, isOwner: boolean): void {
  const { api } = facade;
  const { bulkAccount } = api;
  const { getKeyPair: _, setKeyPair: __, ...vaultKeys } = server.connect(userId);
  Object.assign(api, vaultKeys, {
    bulkAccount: async () => {
      const record = await bulkAccount();
      return { ...record, account: { ...record.account, team: true }, team: { id: 1, is_owner: isOwner } };
    },
  });
}

async function startOwner(test: Parameters<typeof startTestCloud>[0]) {
  const service = await startTestCloud(test);
  const device = await TestDevice.start(test, "owner's", service);
  await device.signUp();
  const { api, auth } = device.facade;
  const { user_id: userId } = (await auth.updateUserProfile()).account;
  const server = new InMemoryKeyServer();
  server.signUp(userId, password).keyset = (await api.getKeyPair()) as never;
  joinTeam(device, server, userId, true);
  await device.sync();
  return { service, server, device, userId };
}

test("records of a team vault are encrypted with its key and can be read on another device", async (t) => {
  const { service, server, device, userId } = await startOwner(t);
  await (device.facade.store as Store).setHost(makeHost("shared").clone(inTeamVault));
  await device.sync();

  const other = await TestDevice.start(t, "owner's other", service);
  joinTeam(other, server, userId, true);
  await other.signIn();
  await other.sync();
  assert.deepEqual(
    other.facade.store.getHosts().map(({ label }) => label),
    ["shared"],
  );
  assert.equal(
    service.readMails().some(({ to }) => to !== email),
    false,
  );
});

test("a new member of a vault gets its key, and a former one is named", async (t) => {
  const { service, server, device, userId } = await startOwner(t);
  const bob = server.signUp(BOB, "password of Bob");
  const bobsDevice = await TestDevice.start(t, "Bob's", service);
  await bobsDevice.facade.auth.signUp({ email: "bob@example.com", password });
  await bobsDevice.signIn({ username: "bob@example.com" });
  bob.keyset = (await bobsDevice.facade.api.getKeyPair()) as never;
  const bodies: object[] = [];
  device.facade.api.updateVault = async (id, body) => void bodies.push({ id, ...body });

  const vaultId = server.accounts.get(userId)!.vaultKeys[0]!.vault;
  const owner = { id: 1, user_id: userId, role: "Owner" };
  const leaving = { id: 2, user_id: 2000, role: "Editor" };
  const members = [owner, { user_id: BOB, role: "Editor" }] as never;
  const vault = { vaultId, vaultName: "Servers", teamOwnerId: userId };
  const result = await device.facade.updateVault({
    ...vault,
    newVaultMembers: members,
    originalVaultMembers: [owner, leaving] as never,
  });
  assert.ok(result.ok);
  const [{ vault: changes }] = bodies as [
    { vault: Record<string, { encrypted_for: number; role: string }[]> },
  ];
  const [added] = changes.create_participant_keys!;
  assert.deepEqual(
    [added!.encrypted_for, added!.role, changes.delete_participants],
    [BOB, "Editor", [{ id: 2 }]],
  );
});
