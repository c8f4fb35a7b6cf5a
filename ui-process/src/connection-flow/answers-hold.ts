import type { Host } from "#shared/records/host.ts";
import { areFormFieldValuesEqual as areEqual } from "#shared/records/merge-edits.ts";
import { MergedSshConfig } from "#shared/records/merged-ssh-config.ts";

type Protocol = string | null;

/**
 * Whether a reconnect still uses what the user has answered since the host was read `before`. That is so while the
 * saved host leads to the same login on the same way: a password must not reach a server for which nobody has typed it.
 */
export function doAnswersHold(saved: Host, before: Host, answered: Host, protocol: Protocol): boolean {
  const [now, then, given] = [saved, before, answered].map((host) => [
    ...host.connectionPath.slice(0, -1).flatMap((hop) => loginOf(hop, "ssh")),
    ...loginOf(host, protocol),
  ]) as [unknown[], unknown[], unknown[]];
  // Without an answer, or with each of them saved, the saved host tells all that is needed.
  if (areEqual(now, given)) return false;
  return (
    now.length === then.length &&
    now.every((value, index) => areEqual(value, then[index]) || areEqual(value, given[index]))
  );
}

/** What counts for a login, wherever it is inherited from. */
function loginOf(host: Host, protocol: Protocol): unknown[] {
  const config = host.getMergedConfigFor(protocol);
  const { username, password, ssh_key, hardware_key } = config?.identity ?? {};
  const { proxy, mosh_server_command } = config instanceof MergedSshConfig ? config : {};
  const key = ssh_key ?? hardware_key;
  return [host.address, config?.port, username, password, key, proxy, mosh_server_command];
}
