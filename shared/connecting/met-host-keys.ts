import { LocalStorage } from "../device-settings/local-storage.ts";
import type { Host } from "../records/host.ts";
import type { SshConfig } from "../records/ssh-config.ts";
import { insidePersonalVault } from "../vaults/vault-record.ts";

// Whoever edits a vault decides where its hosts lead, and also which keys are right there. They would get the passwords
// that others have saved for themselves, if this device did not remember with which keys it has logged in.

/** More keys than the servers behind one address have, and more records than most teams share. */
const LIMITS = { keys: 100, records: 2000 };

/**
 * Tells which keys a vault's known hosts cannot vouch for at this host: those that it has not shown before, if the user
 * gives it something of their own. At a host that this device does not know yet, the vault vouches for any.
 */
export function findDoubts(host: Host): (key: string) => boolean {
  const met = givesOwnSecret(host) ? metKeysOf(host) : [];
  return (key) => met.some((keys) => !keys.includes(dataOf(key)));
}

/** Call this after a log-in, with the server's key. */
export function rememberHostKey(host: Host, key: string): void {
  if (insidePersonalVault(host)) return;
  // A further key counts only if the user has accepted it, and not if the vault alone has vouched for it.
  if (metKeysOf(host).length > 0 && !givesOwnSecret(host)) return;
  const all = LocalStorage.getMetHostKeys();
  const data = dataOf(key);
  const names = [host, host.ssh_config].flatMap((record) => namesOf(record).slice(0, 1));
  const unaware = names.filter((name) => !all[name]?.includes(data));
  if (unaware.length === 0) return;
  for (const name of unaware) all[name] = [...(all[name] ?? []), data].slice(-LIMITS.keys);
  LocalStorage.setMetHostKeys(Object.fromEntries(Object.entries(all).slice(-LIMITS.records)));
}

/**
 * Call this when the user deletes a host. One that a colleague has taken away is still remembered: it can come back, and
 * the user's login with it.
 */
export function forgetHostKeys(hosts: readonly Host[]): void {
  const gone = new Set(hosts.flatMap((host) => [host, host.ssh_config].flatMap(namesOf)));
  const entries = Object.entries(LocalStorage.getMetHostKeys());
  const kept = entries.filter(([name]) => !gone.has(name));
  if (kept.length < entries.length) LocalStorage.setMetHostKeys(Object.fromEntries(kept));
}

/**
 * One list for each record that tells. A saved login belongs to the settings of its host, and an editor can make these
 * the settings of another host, or of a group.
 */
function metKeysOf(host: Host): string[][] {
  const all = LocalStorage.getMetHostKeys();
  const records = [host, host.ssh_config, ...host.parentGroups.map(({ ssh_config }) => ssh_config)];
  return records.flatMap((record) => {
    const name = namesOf(record).find((each) => all[each]);
    return name ? [all[name]!] : [];
  });
}

/** A record that leaves the user's vaults and comes back has another local id, but a new one has no other yet. */
const namesOf = (record: Host | SshConfig | null): string[] => [
  ...(record?.id ? [`${record.entityName} ${record.id}`] : []),
  ...(record?.local_id ? [`new ${record.entityName} ${record.local_id}`] : []),
];

const dataOf = (key: string): string => key.trim().split(/\s+/)[1] ?? "";

/** Whether the server gets a password that does not come from the vault, or may use a key of the user's. */
function givesOwnSecret(host: Host): boolean {
  const { identity, agent_forwarding } = host.getMergedSshConfig();
  const { value: withPassword } = identity.getMergedValue((each) => (each.password ? each : null));
  const { value: method, associatedEntity } = identity.getAuthMethod();
  const withKey = method.type === "none" ? null : associatedEntity?.ssh_config?.identity;
  if (withPassword && insidePersonalVault(withPassword)) return true;
  if (withKey && insidePersonalVault(withKey) && agent_forwarding) return true;
  // They will have to type a password.
  return !withPassword && !withKey;
}
