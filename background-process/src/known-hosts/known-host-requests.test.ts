import assert from "node:assert/strict";
import { test } from "node:test";
import { addKnownHost, replaceKnownHost } from "#shared/actions/entities.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { PERSONAL_VAULT_TARGET_STATE, type VaultConfig } from "#shared/records/vault.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { serveKnownHostRequests } from "./known-host-requests.ts";

test("a key accepted for a team's host becomes the user's own only where they know the server themselves", async (t) => {
  const { store, dispatch } = await startRecordRequests(t, serveKnownHostRequests);
  const inTeam = { is_shared: true, encrypted_with: 7 };
  const known = (hostnames: string, key: string, vault: VaultConfig = inTeam) =>
    new KnownHost({ hostnames, key: `ssh-ed25519 ${key}`, ...vault });
  const keys = () =>
    store.knownHostsRepository
      .getAll()
      .map(({ hostnames, key, is_shared }) => `${is_shared ? "team" : "own"} ${hostnames} ${key}`)
      .sort();
  for (const [hostnames, vault] of [
    ["web", inTeam],
    ["web", PERSONAL_VAULT_TARGET_STATE],
    ["db", inTeam],
  ] as const) {
    store.knownHostsRepository.save(known(hostnames, "b2xk", vault));
  }
  dispatch(replaceKnownHost(known("web", "bmV3")));
  dispatch(replaceKnownHost(known("db", "bmV3")));
  dispatch(addKnownHost(known("web", "bmV3ZXI=")));
  assert.deepEqual(keys(), [
    "own web ssh-ed25519 bmV3",
    "own web ssh-ed25519 bmV3ZXI=",
    "team db ssh-ed25519 bmV3",
    "team web ssh-ed25519 bmV3",
    "team web ssh-ed25519 bmV3ZXI=",
  ]);
});
