import { Group } from "./group.ts";
import { HardwareKey } from "./hardware-key.ts";
import { Host } from "./host.ts";
import { Identity } from "./identity.ts";
import { KnownHost } from "./known-host.ts";
import { LegacyHostChain } from "./legacy-host-chain.ts";
import { MultiKey } from "./multi-key.ts";
import { PortForwardingRule } from "./port-forwarding-rule.ts";
import { Proxy } from "./proxy.ts";
import { Snippet } from "./snippet.ts";
import { SnippetsPackage } from "./snippets-package.ts";
import { SshCertificate } from "./ssh-certificate.ts";
import { SshConfig } from "./ssh-config.ts";
import { SshKey } from "./ssh-key.ts";
import { TelnetConfig } from "./telnet-config.ts";

const recordClasses = {
  host: Host,
  group: Group,
  sshConfig: SshConfig,
  telnetConfig: TelnetConfig,
  proxy: Proxy,
  hostChain: LegacyHostChain,
  identity: Identity,
  sshKey: SshKey,
  sshCertificate: SshCertificate,
  hardwareKey: HardwareKey,
  snippet: Snippet,
  snippetsPackage: SnippetsPackage,
  knownHost: KnownHost,
  portForwardingRule: PortForwardingRule,
  multikey: MultiKey,
};

/** The kinds of records, by the name that each record carries. */
export type EntityName = keyof typeof recordClasses;

export type RecordOf<Name extends EntityName> = InstanceType<(typeof recordClasses)[Name]>;

/** Builds a record in the class of its kind, for lists that hold several kinds. */
export function recordFromPlain<Name extends EntityName>(plain: {
  readonly entityName: Name;
}): RecordOf<Name> {
  const Kind = recordClasses[plain.entityName] as new (fields: object) => unknown;
  return new Kind(plain) as RecordOf<Name>;
}
