import type { Sftp } from "#native/libvellmar/sftp.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type {
  ExecResult,
  FileSystemCallbacks,
  PortForwarding,
  PortForwardingCallbacks,
  PtyOptions,
  RecordingProvider,
  ServiceProvider,
  ShellCallbacks,
} from "#shared/connecting/service-provider.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { FlatpakLocalShellProvider } from "./local-shells/flatpak-local-shell-provider.ts";
import type { LocalShellProvider } from "./local-shells/local-shell-provider.ts";
import { NativeLocalShellProvider } from "./local-shells/native-local-shell-provider.ts";
import { MoshShellProvider } from "./mosh-shell-provider.ts";
import { SerialShellProvider } from "./serial-shell-provider.ts";
import type { SessionLogRegistry } from "./session-log/session-log-registry.ts";
import { SessionLogShellProvider } from "./session-log/session-log-shell-provider.ts";
import type { SshServiceProvider } from "./ssh/ssh-service-provider.ts";
import { TelnetShellProvider } from "./telnet-shell-provider.ts";

type ShellProvider = Pick<ServiceProvider, "shell" | "closeAllServices">;

/** Runs each connection of a service host with the provider of its protocol. */
export class ServiceProcessProvider implements ServiceProvider, RecordingProvider {
  #ssh: SshServiceProvider;
  #local: LocalShellProvider;
  #sessionLogs: SessionLogRegistry;
  #shellProviders: Map<string | null, ShellProvider>;

  constructor(ssh: SshServiceProvider, sessionLogs: SessionLogRegistry) {
    const environment = getEnvironment();
    const isFlatpak = environment.platform === "linux" && environment.isOfficialFlatpak;
    const LocalProvider = isFlatpak ? FlatpakLocalShellProvider : NativeLocalShellProvider;
    this.#ssh = ssh;
    this.#local = new LocalProvider(sessionLogs);
    this.#sessionLogs = sessionLogs;
    this.#shellProviders = new Map<string | null, ShellProvider>([
      ["ssh", ssh],
      ["mosh", new MoshShellProvider(ssh, sessionLogs)],
      ["telnet", new TelnetShellProvider(sessionLogs)],
      ["local", this.#local],
      ["serial", new SerialShellProvider(sessionLogs)],
      ["session-log", new SessionLogShellProvider()],
    ]);
  }

  async exec(connection: Connection, command: string): Promise<ExecResult> {
    if (connection.protocol === "ssh") return this.#ssh.exec(connection, command);
    if (connection.protocol === "local") return this.#local.exec(connection, command);
    throw new Error(`Exec is not supported for ${connection.protocol} protocol`);
  }

  async shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const provider = this.#shellProviders.get(connection.protocol);
    if (!provider) throw new Error("unsupported shell protocol");
    return provider.shell(connection, options, callbacks);
  }

  portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void> {
    return this.#ssh.portForwarding(connection, rule, callbacks);
  }

  async fs(connection: Connection, callbacks: FileSystemCallbacks<Sftp>): Promise<void> {
    if (connection.protocol === "ssh") return this.#ssh.fs(connection, callbacks);
    throw new Error(`FS is not supported for ${connection.protocol} protocol`);
  }

  keepSessionLog(connection: Connection): void {
    this.#sessionLogs.keep(connection);
  }

  discardSessionLog(connection: Connection, options: { isErased: boolean }): Promise<void> {
    return this.#sessionLogs.discard(connection, options);
  }

  closeAllServices(): void {
    for (const provider of this.#shellProviders.values()) provider.closeAllServices();
  }
}
