import type { BaseFields, Init } from "./base-entity.ts";
import { ConnectionConfig } from "./connection-config.ts";
import { type EnvVariable, parseEnvVariables, stringifyEnvVariables } from "./env-variables.ts";
import { Identity, type IdentityFields } from "./identity.ts";
import { LegacyHostChain, type LegacyHostChainFields } from "./legacy-host-chain.ts";
import { Proxy, type ProxyFields } from "./proxy.ts";
import { Snippet, type SnippetFields } from "./snippet.ts";

export interface SshConfigFields extends BaseFields {
  entityName: "sshConfig";
  agent_forwarding: boolean | null;
  charset: string | null;
  color_scheme: string | null;
  cursor_blink: boolean | null;
  env_variables: EnvVariable[] | null;
  font_size: number | null;
  identity: IdentityFields | null;
  is_forward_ports: boolean | null;
  keep_alive_packages: number | null;
  mosh_server_command: string | null;
  port: number | null;
  proxy: ProxyFields | null;
  startup_snippet: SnippetFields | null;
  strict_host_key_check: boolean | null;
  timeout: number | null;
  use_mosh: boolean | null;
  use_ssh_key: boolean | null;
  host_chain: LegacyHostChainFields | null;
}

/** The fields that a host can reset in order to inherit them. */
const resettableFields = ["port", "identity", "startup_snippet", "proxy", "host_chain"] as const;
type ResettableField = (typeof resettableFields)[number];

export class SshConfig extends ConnectionConfig<SshConfigFields> implements SshConfigFields {
  static readonly parseEnvVariables = parseEnvVariables;
  static readonly stringifyEnvVariables = stringifyEnvVariables;

  readonly entityName = "sshConfig";
  agent_forwarding: boolean | null;
  charset: string | null;
  color_scheme: string | null;
  cursor_blink: boolean | null;
  env_variables: EnvVariable[] | null;
  font_size: number | null;
  identity: Identity | null;
  is_forward_ports: boolean | null;
  keep_alive_packages: number | null;
  mosh_server_command: string | null;
  port: number | null;
  proxy: Proxy | null;
  startup_snippet: Snippet | null;
  strict_host_key_check: boolean | null;
  timeout: number | null;
  use_mosh: boolean | null;
  use_ssh_key: boolean | null;
  host_chain: LegacyHostChain | null;

  constructor(fields: Init<SshConfigFields> = {}) {
    super(fields);
    this.agent_forwarding = fields.agent_forwarding ?? null;
    this.charset = fields.charset || null;
    this.color_scheme = fields.color_scheme ?? null;
    this.cursor_blink = fields.cursor_blink ?? null;
    this.env_variables = fields.env_variables ? ([...fields.env_variables] as EnvVariable[]) : null;
    this.font_size = fields.font_size ?? null;
    this.identity = fields.identity ? new Identity(fields.identity) : null;
    this.is_forward_ports = fields.is_forward_ports ?? null;
    this.keep_alive_packages = fields.keep_alive_packages ?? null;
    this.mosh_server_command = fields.mosh_server_command ?? null;
    this.port = fields.port ?? null;
    this.proxy = fields.proxy ? new Proxy(fields.proxy) : null;
    this.startup_snippet = fields.startup_snippet ? new Snippet(fields.startup_snippet) : null;
    this.strict_host_key_check = fields.strict_host_key_check ?? null;
    this.timeout = fields.timeout ?? null;
    this.use_mosh = fields.use_mosh ?? null;
    this.use_ssh_key = fields.use_ssh_key ?? null;
    this.host_chain = fields.host_chain ? new LegacyHostChain(fields.host_chain) : null;
  }

  static canResetField(name: string): name is ResettableField {
    return (resettableFields as readonly string[]).includes(name);
  }

  get nameInAnalytic() {
    return "SSHConfig";
  }

  override prepareForDuplicate(): void {
    super.prepareForDuplicate();
    this.proxy?.prepareForDuplicate();
    this.host_chain?.prepareForDuplicate();
  }

  resetField(name: string): void {
    if (SshConfig.canResetField(name)) this[name] = null;
  }
}
