import { deepEqual } from "../deep-equal.ts";
import { isSetting } from "./connection-config.ts";
import type { Group } from "./group.ts";
import { groupChain } from "./group-chain.ts";
import type { Host } from "./host.ts";
import { Identity } from "./identity.ts";
import type { Levels } from "./merged-entity.ts";
import { MergedIdentity } from "./merged-identity.ts";
import { MergedSshConfig } from "./merged-ssh-config.ts";
import { MergedTelnetConfig } from "./merged-telnet-config.ts";
import { SshConfig } from "./ssh-config.ts";
import { TelnetConfig } from "./telnet-config.ts";

type ConfigName = "ssh_config" | "telnet_config";

/**
 * Takes a host or group out of its group. All settings stay in force, because what the record inherited becomes its
 * own.
 */
export function leaveGroup(record: Host | Group, group: Group | null): void {
  const levels: Levels = [record, ...groupChain<Group>(group)];
  const { ssh_config: own } = record;
  if (levels.some(({ ssh_config }) => ssh_config)) {
    const settings = settingsInForce(new MergedSshConfig(levels), new SshConfig());
    record.ssh_config = new SshConfig({ ...settings, identity: credentialsInForce(levels, "ssh_config") });
    // Each record has a proxy and a chain of its own.
    if (!own?.proxy) record.ssh_config.proxy?.prepareForDuplicate();
    if (!own?.host_chain) record.ssh_config.host_chain?.prepareForDuplicate();
  }
  if (levels.some(({ telnet_config }) => telnet_config)) {
    const settings = settingsInForce(new MergedTelnetConfig(levels), new TelnetConfig());
    const identity = credentialsInForce(levels, "telnet_config");
    record.telnet_config = new TelnetConfig({ ...settings, identity });
  }
  record.unlinkParentGroup();
}

/**
 * Keeps the login of a host (or group) in group B when B leaves its parent group A. B may then use A's keychain identity as
 * its own, and a host directly below such an identity doesn't inherit the password or key that it lacks. `groups` are those
 * above the host from now on.
 */
export function keepLogin(record: Host | Group, former: Group | null, groups: readonly Group[]): void {
  for (const name of ["ssh_config", "telnet_config"] as const) {
    const config = record[name];
    if (!config?.identity || config.identity.is_visible || config.identity.isEmpty()) continue;
    const levels: Levels = [record, ...groupChain<Group>(former)];
    const [before, after] = [new MergedIdentity(levels, name), new MergedIdentity([record, ...groups], name)];
    if (!isSameLogin(before, after)) config.identity = credentialsInForce(levels, name);
  }
}

function isSameLogin(one: MergedIdentity, other: MergedIdentity): boolean {
  const [first, second] = [one, other].map(({ username, password, keyloom_mode, hardware_key, ssh_key }) => [
    username,
    password,
    keyloom_mode,
    hardware_key?.local_id,
    ssh_key?.local_id,
  ]);
  return deepEqual(first, second);
}

function settingsInForce<Config extends SshConfig | TelnetConfig>(
  merged: {
    current: Config | null;
    getMergedValue<Value>(pick: (config: Config) => Value): { value: NonNullable<Value> | null };
  },
  empty: Config,
): Config {
  const settings = { ...(merged.current ?? empty) };
  for (const name of Object.keys(settings).filter(isSetting) as (keyof Config)[]) {
    settings[name] = merged.getMergedValue((config) => config[name]).value ?? settings[name];
  }
  return settings;
}

function credentialsInForce(levels: Levels, name: ConfigName): Identity | null {
  const identities = levels.map((level) => level[name]?.identity ?? null);
  const own = identities[0] ?? null;
  const nearest = identities.find((identity) => identity && !identity.isEmpty());
  // An identity of the keychain is used as a whole.
  if (!nearest || nearest.is_visible) return nearest ?? own;
  const merged = new MergedIdentity(levels, name);
  const { username, password } = merged;
  return new Identity({ ...own, is_visible: false, username, password, ...merged.getAuthMethod().value });
}
