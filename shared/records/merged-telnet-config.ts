import type { Group } from "./group.ts";
import type { Host } from "./host.ts";
import { MergedConfig } from "./merged-config.ts";
import { MergedIdentity } from "./merged-identity.ts";
import type { TelnetConfig } from "./telnet-config.ts";

/** The Telnet settings that are in effect for a host or group. */
export class MergedTelnetConfig extends MergedConfig<TelnetConfig> {
  /** The effective settings of the parent group. */
  get parent(): MergedTelnetConfig | null {
    return this.parentLevels && new MergedTelnetConfig(this.parentLevels);
  }

  get identity(): MergedIdentity {
    return new MergedIdentity(this.levels, "telnet_config");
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

  /** Only stored and synced: nothing acts on it. */
  get font_size() {
    return this.find("font_size").value;
  }

  /** Only stored and synced: nothing acts on it. */
  get keep_alive_packages() {
    return this.find("keep_alive_packages").value;
  }

  get port() {
    return this.find("port").value ?? 23;
  }

  get portSource() {
    return this.find("port").source;
  }

  get startup_snippet() {
    return this.find("startup_snippet").value;
  }

  /** Only stored and synced: nothing acts on it. */
  get timeout() {
    return this.find("timeout").value ?? 1500;
  }

  get is_shared() {
    return this.find("is_shared").value ?? false;
  }

  protected configOf(level: Host | Group): TelnetConfig | null {
    return level.telnet_config;
  }

  /** Unlike in SSH settings, an empty string is a value and overrides the group's. */
  protected isSet(): boolean {
    return true;
  }
}
