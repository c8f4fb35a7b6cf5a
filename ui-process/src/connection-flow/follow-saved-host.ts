import type { Host } from "#shared/records/host.ts";
import { areFormFieldValuesEqual as areEqual } from "#shared/records/merge-edits.ts";
import { MergedSshConfig } from "#shared/records/merged-ssh-config.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import { type Credentials, withCredentials } from "./with-credentials.ts";

type Protocol = string | null;

/** A host that a connection has taken over from the saved ones, and the same with what the user has answered since. */
interface AnsweredHost {
  before: Host;
  answered: Host;
  protocol: Protocol;
}

/**
 * The saved host as it is now, with the user's answers to what it does not tell. They were given for one login at one
 * place, and do not outlast a change of either, or of a host on the way there: a password must not reach a server for
 * which nobody has typed it. Nor do they hide what has been corrected in the saved host.
 */
export function followSavedHost(saved: Host, { before, answered, protocol }: AnsweredHost): Host {
  let isSameWay = saved.connectionPath.length === before.connectionPath.length;
  const follow = (now: Host, before: Host | undefined, answered: Host | undefined, protocol: Protocol) => {
    isSameWay &&= before !== undefined && answered !== undefined;
    if (!isSameWay) return now;
    const [current, former, given] = [now, before!, answered!].map((host) => loginOf(host, protocol));
    isSameWay = placeFields.every(
      (name) => areEqual(current![name], former![name]) || areEqual(current![name], given![name]),
    );
    return isSameWay ? withAnswers(now, protocol, answersIn(given!, former!, current!)) : now;
  };
  const hops = saved.connectionPath
    .slice(0, -1)
    .map((hop, index) => follow(hop, before.connectionPath[index], answered.connectionPath[index], "ssh"));
  return follow(saved, before, answered, protocol).clone({
    connectionPath: [...hops, ...saved.connectionPath.slice(-1)],
  });
}

const placeFields = ["address", "port", "username", "proxy", "host_chain"] as const;

/** What counts for a login, wherever it is inherited from. */
function loginOf(host: Host, protocol: Protocol) {
  const config = host.getMergedConfigFor(protocol);
  const { username, password, ssh_key, hardware_key } = config?.identity ?? {};
  const { proxy, host_chain, mosh_server_command } = config instanceof MergedSshConfig ? config : {};
  const key = ssh_key ?? hardware_key;
  const { address } = host;
  return { address, port: config?.port, mosh_server_command, proxy, host_chain, username, password, key };
}

type Login = ReturnType<typeof loginOf>;

function answersIn(given: Login, former: Login, current: Login): Partial<Login> {
  const names = (Object.keys(given) as (keyof Login)[]).filter(
    (name) => !areEqual(given[name], former[name]) && areEqual(current[name], former[name]),
  );
  return Object.fromEntries(names.map((name) => [name, given[name]]));
}

function withAnswers(host: Host, protocol: Protocol, answers: Partial<Login>): Host {
  const { address, port, mosh_server_command, username, password, key } = answers;
  const configName = getAllowedConfigName(protocol);
  const settings = withoutGaps({ port, mosh_server_command });
  const credentials: Credentials = withoutGaps({
    username,
    password,
    ssh_key: key?.entityName === "sshKey" ? key : undefined,
    hardware_key: key?.entityName === "sshKey" ? undefined : key,
  });
  const completed = host.clone({
    ...withoutGaps({ address }),
    ...(configName && isFilled(settings) && { [configName]: { ...host[configName], ...settings } }),
  });
  return isFilled(credentials) ? withCredentials(completed, protocol, credentials) : completed;
}

type Complete<Fields> = { [Name in keyof Fields]?: NonNullable<Fields[Name]> };

const withoutGaps = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as Complete<Fields>;

const isFilled = (fields: object) => Object.keys(fields).length > 0;
