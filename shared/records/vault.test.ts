import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "./host.ts";
import { KnownHost } from "./known-host.ts";
import {
  applyVaultConfig,
  DEFAULT_TEAM_VAULT_KEY,
  PERSONAL_VAULT,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE,
  vaultKeyOf,
} from "./vault.ts";

const TEAM_KEY = 5;
const CUSTOM_KEY = 8;

const personal = PERSONAL_VAULT_TARGET_STATE;
const defaultTeam = { is_shared: true, encrypted_with: TEAM_KEY };
const defaultTeamBeforeItsKey = UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE;
const custom = { is_shared: true, encrypted_with: CUSTOM_KEY };
const customWithoutMark = { encrypted_with: CUSTOM_KEY };

test("a record's vault is identified by its key, or by the default team vault's key while it has none", () => {
  const cases = [
    [personal, null, null],
    [{}, null, null],
    [custom, CUSTOM_KEY, CUSTOM_KEY],
    [customWithoutMark, CUSTOM_KEY, CUSTOM_KEY],
    [defaultTeam, TEAM_KEY, TEAM_KEY],
    [defaultTeamBeforeItsKey, DEFAULT_TEAM_VAULT_KEY, TEAM_KEY],
  ] as const;
  for (const [config, withoutTeamKey, withTeamKey] of cases) {
    assert.equal(vaultKeyOf(config), withoutTeamKey);
    assert.equal(vaultKeyOf(config, TEAM_KEY), withTeamKey);
  }
  assert.ok(sameVault(custom, customWithoutMark));
  assert.ok(!sameVault(defaultTeam, defaultTeamBeforeItsKey));
  assert.ok(sameVault(defaultTeam, defaultTeamBeforeItsKey, TEAM_KEY));
  assert.ok(!sameVault(personal, defaultTeamBeforeItsKey, TEAM_KEY));
});

test("a record takes over the vault of what it is put into or next to", () => {
  const cases = [
    [PERSONAL_VAULT, personal],
    [{ id: 0, encryptionKeyId: TEAM_KEY }, defaultTeam],
    [new Host(custom), custom],
    [{ encrypted_with: CUSTOM_KEY, id: 3 }, custom],
    [{ encrypted_with: null }, personal],
  ] as const;
  for (const [target, expected] of cases) assert.deepEqual(applyVaultConfig(target), expected);
});

test("a host key that may not enter the host's vault is kept in the personal one", () => {
  const check = { host: "::1", port: 2222, pubKey: "ssh-ed25519 AAAA" };
  const connection = { host: new Host(custom) };
  const keep = (canEditHost: boolean) =>
    KnownHost.createFromConnection({ ...check, canEditHost }, connection);
  assert.ok(sameVault(keep(true), custom));
  assert.ok(sameVault(keep(false), personal));
  assert.equal(keep(false).hostnames, "[::1]:2222");
});
