import type { Group } from "./group.ts";
import type { Host } from "./host.ts";
import { MergedConfig } from "./merged-config.ts";
import { MergedIdentity } from "./merged-identity.ts";
import type { SshConfig } from "./ssh-config.ts";

/** The SSH settings that are in effect for a host or group. */
export class MergedSshConfig extends MergedConfig<SshConfig> {
  /** The effective settings of the parent group. */
  get parent(): MergedSshConfig | null {
    return this.parentLevels && new MergedSshConfig(this.parentLevels);
  }

  get identity(): MergedIdentity {
    return new MergedIdentity(this.levels, "ssh_config");
  }

  get agent_forwarding() {
    return this.find("agent_forwarding").value ?? false;
  }

  get agentForwardingSource() {
    return this.find("agent_forwarding").source;
  }

  get charset() {
    return this.find("charset").value ?? "UTF-8";
  }

  get charsetSource() {
    return this.find("charset").source;
  }

  get color_scheme() {
    return this.find("color_scheme").value;
  }

  get colorSchemeSource() {
    return this.find("color_scheme").source;
  }

  /** Only stored and synced: nothing acts on it. */
  get cursor_blink() {
    return this.find("cursor_blink").value;
  }

  get env_variables() {
    return this.find("env_variables").value ?? [];
  }

  get envVariablesSource() {
    return this.find("env_variables").source;
  }

  /** Only stored and synced: nothing acts on it. */
  get font_size() {
    return this.find("font_size").value;
  }

  /** Only stored and synced: nothing acts on it. */
  get is_forward_ports() {
    return this.find("is_forward_ports").value;
  }

  /** Only stored and synced: nothing acts on it. */
  get keep_alive_packages() {
    return this.find("keep_alive_packages").value;
  }

  get mosh_server_command() {
    return this.find("mosh_server_command").value ?? "";
  }

  get port() {
    return this.find("port").value ?? 22;
  }

  get portSource() {
    return this.find("port").source;
  }

  get proxy() {
    return this.find("proxy").value;
  }

  get proxy_source() {
    return this.find("proxy").source;
  }

  get startup_snippet() {
    return this.find("startup_snippet").value;
  }

  get startupSnippetSource() {
    return this.find("startup_snippet").source;
  }

  /** Only stored and synced: nothing acts on it. */
  get strict_host_key_check() {
    return this.find("strict_host_key_check").value;
  }

  /** Only stored and synced: nothing acts on it. */
  get timeout() {
    return this.find("timeout").value;
  }

  get use_mosh() {
    return this.find("use_mosh").value ?? false;
  }

  get useMoshSource() {
    return this.find("use_mosh").source;
  }

  /** Only stored and synced: nothing acts on it. */
  get use_ssh_key() {
    return this.find("use_ssh_key").value;
  }

  get host_chain() {
    return this.find("host_chain").value;
  }

  get host_chain_source() {
    return this.find("host_chain").source;
  }

  get is_shared() {
    return this.find("is_shared").value ?? false;
  }

  protected configOf(level: Host | Group): SshConfig | null {
    return level.ssh_config;
  }

  protected isSet(value: unknown): boolean {
    return value !== "";
  }
}
