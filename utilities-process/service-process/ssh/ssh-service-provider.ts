import { openPrivateKey } from "#native/libvellmar/private-key.ts";
import type { Sftp } from "#native/libvellmar/sftp.ts";
import { SshAgentStorage } from "#native/libvellmar/ssh-agent.ts";
import type { ShellChannel } from "#native/libvellmar/ssh-client.ts";
import { toSshError } from "#native/libvellmar/ssh-error.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { hasExecCrashRisk } from "#shared/connecting/exec-crash-risk.ts";
import type { KeyEntry } from "#shared/connecting/key-selection.ts";
import type {
  ExecResult,
  FileSystemCallbacks,
  PortForwarding,
  PortForwardingCallbacks,
  PtyOptions,
  ServiceProvider,
  Shell,
  ShellCallbacks,
  SshLogin,
  SshLoginProvider,
} from "#shared/connecting/service-provider.ts";
import { PERSONAL_VAULT_TARGET_STATE, vaultKeyOf } from "#shared/records/vault.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { encodeWithCharset, isUtf8 } from "../charsets.ts";
import type { SessionLogRegistry } from "../session-log/session-log-registry.ts";
import {
  runShellIntegrationSetup,
  setUpShellIntegration,
} from "../shell-integration/shell-integration-setup.ts";
import { endedUnasked, ShellOutput } from "../shell-output.ts";
import { TypedInput } from "../typed-input.ts";
import { HostChainConnector } from "./host-chain-connector.ts";
import { HostLogin, type LoginUse } from "./host-login.ts";
import type { SshServices } from "./ssh-services.ts";

/** In seconds. A line is given up when three answers have stayed away, so it may come back after some minutes. */
const KEEPALIVE_INTERVAL = 60;

/** Runs everything that goes over SSH, with one login for each connection. */
export class SshServiceProvider implements ServiceProvider, SshLoginProvider {
  #services: SshServices;
  #sessionLogs: SessionLogRegistry;
  #chain = new HostChainConnector(this);
  #logins = new Map<string, HostLogin>();
  /**
   * Keys that one session has added stay available to the agents of later ones, by vault. Whoever edits a shared host
   * decides on its agent, which gets no keys of hosts elsewhere; that of a personal host gets all.
   */
  #agentStorages = new Map<number | null, SshAgentStorage>();
  #agentKeys = new Map<string, KeyEntry>();

  constructor({ services, sessionLogs }: { services: SshServices; sessionLogs: SessionLogRegistry }) {
    this.#services = services;
    this.#sessionLogs = sessionLogs;
  }

  async exec(connection: Connection, command: string): Promise<ExecResult> {
    const use = await this.#use(connection, { isSession: false });
    try {
      const { information } = use.login;
      if (information && hasExecCrashRisk(information) && connection.protocol !== "mosh") {
        new ConnectionLogger((line) => connection.delegate.onLogMessage(line)).warning(
          "Disabled exec call due to a risk of session crash.",
        );
      }
      return await use.login.exec(command);
    } finally {
      use.end();
    }
  }

  async login(connection: Connection): Promise<SshLogin> {
    const { login, end } = await this.#use(connection, { isSession: true });
    return {
      address: login.client.address,
      exec: (command) => login.open(() => login.exec(command)),
      release: () => end(),
    };
  }

  shell(
    connection: Connection,
    { reportSecret, ...ptyOptions }: PtyOptions,
    callbacks: ShellCallbacks,
  ): Promise<void> {
    return this.#session(connection, async (use) => {
      const { login } = use;
      const { charset, agent_forwarding } = login.config;
      // An unreadable key was already reported by the login, which then succeeded with another method.
      if (agent_forwarding && login.agentKey)
        await this.#addToAgents(login.agentKey, connection.host).catch(() => {});
      let channel: ShellChannel | undefined;
      const output = new ShellOutput({
        connection,
        charset,
        sessionLogs: this.#sessionLogs,
        source: { pause: () => channel?.pause(), resume: () => channel?.resume() },
        onOutput: callbacks.onOutput,
      });
      const finished = Promise.withResolvers<void>();
      const typed = new TypedInput();
      output.watch({ next: (text) => typed.addOutput(text) });
      let isClosed = false;
      let isKilled = false;
      try {
        channel = await login.open((client) =>
          client.shell({
            ptyOptions: { ...ptyOptions, isUtf8: isUtf8(charset) },
            agentOptions: agent_forwarding
              ? {
                  storage: this.#agentStorageOf(connection.host),
                  onSignCallback: (publicKey, data) => this.#signForAgent(login, publicKey, data),
                }
              : undefined,
            dataCallback: (data) => output.write(data),
            hasAskedForEnd: () => typed.hasAskedForEnd,
            disconnectCallback(status, signal) {
              isKilled = signal !== undefined;
              callbacks.onExit(status);
            },
            finalizeCallback: (error) => {
              finished.resolve(output.end(error));
              callbacks.onFinished();
              // When the login is lost or cancelled, it reports the end of the shell itself.
              if (error) return;
              if (isClosed || (!isKilled && typed.mayHaveEndedShell)) return use.end();
              const { message, type: errorType } = endedUnasked();
              use.end({ message, title: connection.displayLabel, errorType });
            },
          }),
        );
      } catch (error) {
        await output.end();
        throw error;
      }

      const { sendData, sendSize, close } = channel;
      const enter = (text: string) => {
        typed.add(text);
        sendData(encodeWithCharset(text, charset));
      };
      let heldInput: string | undefined;
      const integration = () => ({
        // Only the user's input can be held.
        shell: { getType: shell.getType, sendData: enter },
        output,
        typed,
        holdInput() {
          heldInput ??= "";
          return () => {
            if (heldInput) enter(heldInput);
            heldInput = undefined;
          };
        },
        runBeside: (command: string, input: string) => login.exec(command, input),
        reportSecret,
        onStatus: callbacks.onShellIntegrationStatus,
      });
      const shell: Shell = {
        getType: () => login.getShellType(),
        sendData(text) {
          if (heldInput === undefined) enter(text);
          else heldInput += text;
        },
        sendBinary: sendData,
        sendSize,
        close() {
          isClosed = true;
          close();
        },
        setupShellIntegration: () => runShellIntegrationSetup(integration()),
      };
      const { information } = login;
      callbacks.onReady(shell, information ? { status: "received", ...information } : { status: "unknown" });
      const isIntegrated = connection.featureSet.includes("ShellIntegration");
      if (isIntegrated && !(information && hasExecCrashRisk(information))) {
        void setUpShellIntegration(integration());
      } else {
        callbacks.onShellIntegrationStatus({ type: "skipped" });
      }
      await finished.promise;
    });
  }

  async portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void> {
    const title = connection.displayLabel;
    const { type, port } = rule;
    if (!["local", "remote", "dynamic"].includes(type)) {
      return connection.delegate.onError({ message: `Unsupported type of port forwarding: ${type}`, title });
    }
    const kept = rule.isWay ? connection : this.#withKeepalive(connection);
    return this.#session(kept, async ({ login, end }) => {
      const bindAddress = rule.bindAddress?.trim() || "127.0.0.1";
      const target = {
        bindAddress,
        port,
        host: rule.host?.trim() ?? "",
        hostPort: rule.hostPort ?? 0,
        onUnreachable: callbacks.onUnreachable,
        onForbidden: callbacks.onForbidden,
      };
      const forward = await login.open((client) => client[`${type}PortForwarding`](target));
      callbacks.onStarted({
        getBindAddress: () => forward.bindAddress,
        getBindPort: () => forward.bindPort,
        close: forward.close,
      });
      await forward.closed;
      callbacks.onStopped();
      end();
    });
  }

  fs(connection: Connection, callbacks: FileSystemCallbacks<Sftp>): Promise<void> {
    return this.#session(this.#withKeepalive(connection), async ({ login, end }) => {
      const files = await login.open((client) => client.sftp()).catch(() => undefined);
      if (!files) return end({ message: "SFTP Subsystem is not available", title: login.title });
      callbacks.onReady(files);
      await files.closed;
      callbacks.onFinished();
      end();
    });
  }

  closeAllServices(): void {
    for (const login of this.#logins.values()) login.close();
  }

  /**
   * The system gives a dead line up after a quarter of an hour. Until then, whoever waits for a file or uses a forward
   * could do nothing.
   */
  #withKeepalive(connection: Connection): Connection {
    const chosen = connection.keepaliveInterval || this.#services.getKeepaliveInterval();
    return connection.clone({ keepaliveInterval: chosen || KEEPALIVE_INTERVAL });
  }

  /** Runs a session until it is completely over. */
  async #session(connection: Connection, run: (use: LoginUse) => Promise<void>): Promise<void> {
    let use: LoginUse;
    try {
      use = await this.#use(connection, { isSession: true });
    } catch {
      // The login has already told the connection's delegate.
      return;
    }
    try {
      await run(use);
    } catch (error) {
      const { message, type: errorType, code: errorCode } = toSshError(error);
      use.end({ message, title: connection.displayLabel, errorType, errorCode });
    }
    await use.ended;
  }

  /** Joins the connection's login, or starts it. Rejects if the login fails. */
  async #use(connection: Connection, options: { isSession: boolean }): Promise<LoginUse> {
    const { id } = connection;
    let login = this.#logins.get(id);
    if (!login) {
      const made = new HostLogin(connection, {
        chain: this.#chain,
        services: this.#services,
        onEnd: () => {
          if (this.#logins.get(id) === made) this.#logins.delete(id);
        },
      });
      login = made;
      this.#logins.set(id, login);
    }
    const use = login.use(connection, options);
    await login.ready;
    return use;
  }

  #agentStorageOf(host: Placed): SshAgentStorage {
    const vaultKey = vaultKeyOf(host);
    const storage = this.#agentStorages.get(vaultKey) ?? new SshAgentStorage();
    this.#agentStorages.set(vaultKey, storage);
    return storage;
  }

  async #addToAgents(key: KeyEntry, host: Placed): Promise<void> {
    const { privateKey, publicKey, passphrase } = key;
    const storages = new Set([host, PERSONAL_VAULT_TARGET_STATE].map((each) => this.#agentStorageOf(each)));
    if (privateKey) {
      for (const storage of storages) await storage.addKey({ privateKey, password: passphrase });
      this.#agentKeys.set((await openPrivateKey(privateKey, passphrase)).publicKey.toString("base64"), key);
    }
    if (publicKey) {
      for (const storage of storages) await storage.addKey({ publicKey });
      this.#agentKeys.set(publicKey.trim().split(/\s+/)[1] ?? "", key);
    }
  }

  async #signForAgent({ signatures }: HostLogin, publicKey: Buffer, data: Buffer): Promise<Uint8Array> {
    const key = this.#agentKeys.get(publicKey.toString("base64"));
    return key ? signatures.sign(key, data, { isLogin: false }) : new Uint8Array();
  }
}
