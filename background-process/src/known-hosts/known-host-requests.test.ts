import assert from "node:assert/strict";
import { test } from "node:test";
import { addKnownHost, replaceKnownHost } from "#shared/actions/entities.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { PERSONAL_VAULT_TARGET_STATE, type VaultConfig } from "#shared/records/vault.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { serveKnownHostRequests } from "./known-host-requests.ts";

test("a key accepted for a team's host replaces no key that the user knows for it themselves", async (t) => {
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
    "own web ssh-ed25519 b2xk",
    "team db ssh-ed25519 bmV3",
    "team web ssh-ed25519 bmV3",
    "team web ssh-ed25519 bmV3ZXI=",
  ]);
});

test("a revoked key stays revoked when its user accepts another one for the host", async (t) => {
  const { store, dispatch } = await startRecordRequests(t, serveKnownHostRequests);
  const known = (key: string, marker = "") =>
    new KnownHost({ hostnames: "web", key: `ssh-ed25519 ${key}`, marker });
  for (const entry of [known("c3RvbGVu", "@revoked"), known("b2xk")]) store.knownHostsRepository.save(entry);
  dispatch(replaceKnownHost(known("bmV3")));
  const left = store.knownHostsRepository.getAll().map(({ marker, key }) => [marker, key]);
  assert.deepEqual(left.sort(), [
    ["", "ssh-ed25519 bmV3"],
    ["@revoked", "ssh-ed25519 c3RvbGVu"],
  ]);
});
