/*
 * Builds one deeply nested host and lets a browser page hand it over as encoded bytes, along with
 * a text of its merged settings. The test calls the page's global function, then uses the same
 * buildHost and describeSettings in Node to check that both sides agree.
 */
import { encode } from "../codec/codec.ts";
import { Host } from "./host.ts";

declare global {
  var buildAndSendHost: () => { bytes: number[]; settings: string };
}

/** A host that embeds every kind of record, with a value on each level. */
export function buildHost(): Host {
  // Dates and ids are fixed, because the page and Node build this host separately and the results
  // must be equal. A current time or a random value would break the comparison.
  const host = new Host({
    local_id: 12,
    id: 120,
    updated_at: "2024-05-01T12:00:00",
    local_updated_at: new Date(1_700_000_000_123),
    address: "db.example",
    tags: ["db", "eu"],
    interaction_date: new Date(5),
    ssh_config: {
      port: 2222,
      env_variables: [{ name: "LANG", value: "C" }],
      identity: { is_visible: false, username: "root" },
      host_chain: { hosts_chain: [{ local_id: 3, label: "bastion" }, { address: "10.0.0.2" }] },
      startup_snippet: { script: "uptime", package: { label: "tools" }, targetHosts: [] },
    },
    telnet_config: { port: 2323 },
    connectionPath: [{ local_id: 3, address: "bastion.example" }],
    group: {
      local_id: 4,
      label: "databases",
      cloud_config: { cloudType: "aws", region: "eu-west-1", accessKeyId: "id" },
      parent_group: {
        local_id: 5,
        ssh_config: {
          charset: "KOI8-R",
          proxy: { hostname: "proxy.example", type: "socks", identity: { username: "proxy-user" } },
          identity: {
            is_visible: false,
            password: "secret",
            ssh_key: { private_key: "private", certificates: [{ certificate: "certificate", label: "ca" }] },
          },
        },
      },
    },
  });
  // The patch comes after construction so that the host has changed fields to carry across. The
  // test expects encrypted_with and is_shared among them, but not credentials_mode.
  return host.clone({ encrypted_with: 7, is_shared: true, credentials_mode: "credentials_sharing" });
}

export function describeSettings(host: Host): string {
  const settings = host.getMergedSshConfig();
  const { port, charset, charsetSource, env_variables, proxy, host_chain, startup_snippet, identity } =
    settings;
  // JSON leaves out an undefined property but writes null for an undefined array element, so the
  // login values keep their positions.
  return JSON.stringify({
    ...{ port, charset, charsetSource, env_variables },
    proxy: proxy?.displayLabel,
    chain: host_chain?.displayLabel,
    snippet: startup_snippet?.displayLabel,
    login: [
      identity.username,
      identity.password,
      identity.ssh_key?.keyVariant,
      identity.hasSharedCredentials,
    ],
    cloud: host.group?.cloud_config?.isFulfilled(),
  });
}

globalThis.buildAndSendHost = () => {
  const host = buildHost();
  return { bytes: [...encode(host)], settings: describeSettings(host) };
};
