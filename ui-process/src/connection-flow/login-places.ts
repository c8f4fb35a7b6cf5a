import type { Connection } from "#shared/connecting/connection.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import type { Host } from "#shared/records/host.ts";
import { MergedSshConfig } from "#shared/records/merged-ssh-config.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import type { SshConfig } from "#shared/records/ssh-config.ts";
import type { TelnetConfig } from "#shared/records/telnet-config.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";

// Whoever may edit a vault decides where its hosts lead. They would get the passwords that others use there, if this
// device did not remember where it has last logged in with them.

/** A shared host that is no longer where the user has last logged in, or is reached by another way. */
export interface MovedHost {
  label: string;
  before: string;
  now: string;
}

export function findMovedHosts(connection: Connection): MovedHost[] {
  const places = LocalStorage.getLoginPlaces();
  return loginsOf(connection, places).flatMap(({ label, place, names }) => {
    const before = names.map((name) => places[name]).find((known) => known && known !== place);
    return before ? [{ label, before, now: place }] : [];
  });
}

/** Call this once the user has logged in, or wants to although a host has moved. */
export function rememberLoginPlaces(connection: Connection): void {
  const places = LocalStorage.getLoginPlaces();
  const logins = loginsOf(connection, places);
  const current = logins.flatMap(({ place, names }) => names.map((name) => [name, place]));
  const changed = { ...places, ...Object.fromEntries(current) };
  if (!deepEqual(changed, places)) LocalStorage.setLoginPlaces(changed);
}

/** Each shared host on the way, with its place and the names under which that is remembered, or is to be. */
function loginsOf({ host, protocol }: Connection, places: Readonly<Record<string, string>>) {
  const kind = getAllowedConfigName(protocol);
  if (!kind) return [];
  const hops = kind === "ssh_config" ? host.connectionPath.slice(0, -1) : [];
  let way = "";
  return [...hops, host].flatMap((each) => {
    const config = each.getMergedConfigFor(protocol)!;
    const proxy = config instanceof MergedSshConfig ? config.proxy : null;
    const place = `${each.address.trim()}:${config.port}${proxy ? ` via proxy ${proxy.displayLabel}` : ""}${way}`;
    way = ` via ${place}`;
    if (insidePersonalVault(each)) return [];
    const { value: saved } = config.identity.getMergedValue((login) =>
      login.password || login.ssh_key ? login : null,
    );
    // What the vault itself holds, its editors know anyway.
    const isOwn = [saved, proxy?.identity ?? saved].some((login) => !login || insidePersonalVault(login));
    // A saved login belongs to the settings, which an editor can give to another host, or to a group. A group's own
    // settings serve many places, so none is remembered for them.
    const ownNames = [each, each[kind]].flatMap((record) => namesOf(record, kind));
    const groupNames = each.parentGroups.flatMap((group) => namesOf(group[kind], kind));
    const names = [
      ...ownNames.filter((name) => isOwn || places[name]),
      ...groupNames.filter((name) => places[name]),
    ];
    return [{ label: each.displayLabel, place, names }];
  });
}

/** A new record has no id yet, and one that an editor takes away and brings back gets another local one. */
const namesOf = (record: Host | SshConfig | TelnetConfig | null, kind: string): string[] =>
  (["id", "local_id"] as const).flatMap((key) =>
    record?.[key] ? [`${kind} ${record.entityName} ${key} ${record[key]}`] : [],
  );
