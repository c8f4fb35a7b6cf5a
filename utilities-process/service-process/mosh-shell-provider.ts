import { lookup } from "node:dns/promises";
import { addressFamilies } from "#native/libvellmar/address-families.ts";
import { toSshError } from "#native/libvellmar/ssh-error.ts";
import { isMoshInstalled, MoshClient } from "#native/mosh/mosh-client.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import { ForwardingConnectionDelegate } from "#shared/connecting/connection-delegates.ts";
import { FORCED_TO_CLOSE_BY_USER } from "#shared/connecting/connection-error.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { defaultMoshServerCommand, parseMoshConnectLine } from "#shared/connecting/mosh-server.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type {
  PtyOptions,
  ShellCallbacks,
  SshLogin,
  SshLoginProvider,
} from "#shared/connecting/service-provider.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import type { SessionLogRegistry } from "./session-log/session-log-registry.ts";
import { endedUnasked, finishShell, ShellOutput } from "./shell-output.ts";
import { TypedInput } from "./typed-input.ts";

/** Errors of this type mean that the Mosh server could not be started. */
const MOSH_SET_UP_FAILED = -1;
/** The client's own command to quit, Ctrl+^ and a full stop, which it also takes when the host does not answer. */
const QUIT = "\x1e.";

export class MoshShellProvider {
  #ssh: SshLoginProvider;
  #sessionLogs: SessionLogRegistry;
  /** A function that closes each running session. */
  #clients = new Set<() => void>();

  constructor(ssh: SshLoginProvider, sessionLogs: SessionLogRegistry) {
    this.#ssh = ssh;
    this.#sessionLogs = sessionLogs;
  }

  async shell(connection: Connection, ptyOptions: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const { delegate, displayLabel: title, signal } = connection;
    if (!isMoshInstalled()) {
      delegate.onError({ message: "Mosh needs the program mosh-client, which is not installed", title });
      return;
    }
    const loginDelegate = new LoginDelegate(delegate);
    let login: SshLogin | undefined;
    try {
      login = await this.#ssh.login(connection.clone({ delegate: loginDelegate }));
      loginDelegate.fallSilent();
      const server = await startServer(login, connection);
      if (!server) return;
      if (signal.aborted) throw new ConnectionAborted();
      const address = await findAddress(login, connection);
      await this.#run({ ...server, address }, connection, ptyOptions, callbacks);
    } catch (error) {
      if (loginDelegate.hasFailed) return;
      if (error instanceof ConnectionAborted) delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER);
      else delegate.onError({ message: toSshError(error).message, title });
    } finally {
      login?.release();
    }
  }

  closeAllServices(): void {
    for (const close of this.#clients) close();
  }

  async #run(
    { address, port, key }: { address: string; port: number; key: string },
    connection: Connection,
    { term, columns, rows }: PtyOptions,
    callbacks: ShellCallbacks,
  ): Promise<void> {
    const client = new MoshClient({
      host: address,
      port,
      key,
      term,
      width: columns,
      height: rows,
      cwd: getEnvironment().homePath,
      onReceive: (bytes) => output.write(bytes),
    });
    const output = new ShellOutput({
      connection,
      charset: "UTF-8",
      sessionLogs: this.#sessionLogs,
      source: client,
      onOutput: callbacks.onOutput,
    });
    const typed = new TypedInput();
    output.watch({ next: (text) => typed.addOutput(text) });
    let lastKeys = "";
    let isClosed = false;
    const close = () => {
      isClosed = true;
      client.kill();
    };
    this.#clients.add(close);
    const forgetAbort = onAbortSignal(connection.signal, close);
    callbacks.onReady(
      {
        getType: async () => null,
        sendData(text) {
          typed.add(text);
          lastKeys = (lastKeys + text).slice(-QUIT.length);
          client.write(text);
        },
        sendBinary: (bytes) => client.write(bytes),
        sendSize: (columns, rows) => client.resize(columns, rows),
        close,
        setupShellIntegration: async () => false,
      },
      { status: "unknown" },
    );
    callbacks.onShellIntegrationStatus({ type: "skipped" });

    const status = await client.exited;
    forgetAbort();
    this.#clients.delete(close);
    // Somebody may also have shut the host down: the client does not tell.
    const isUsersDoing = isClosed || lastKeys === QUIT || (status === 0 && typed.hasAskedForEnd);
    const cause =
      status === 0 ? endedUnasked() : new Error(`The Mosh client has ended with status ${status}`);
    await finishShell({ connection, output, callbacks, failure: isUsersDoing ? undefined : cause });
  }
}

/** The host's own address: a login may have gone through a proxy, which does not carry Mosh. */
async function findAddress(login: SshLogin, { host }: Connection): Promise<string> {
  if (!host.getMergedSshConfig().proxy) return login.address;
  const { address } = await lookup(host.address.trim(), { family: addressFamilies[host.ip_version] });
  return address;
}

/** Reports a failure itself and then returns undefined. */
async function startServer(
  login: SshLogin,
  { delegate, displayLabel: title, host }: Connection,
): Promise<{ port: number; key: string } | undefined> {
  const command = host.getMergedSshConfig().mosh_server_command || defaultMoshServerCommand;
  const { exitCode, data } = await login.exec(command);
  const fail = (message: string) =>
    delegate.onError({ message, title, errorType: MOSH_SET_UP_FAILED, errorCode: exitCode });
  if (exitCode !== 0) {
    fail(data);
    return undefined;
  }
  const server = parseMoshConnectLine(data);
  if (server.ok) return server.value;
  new ConnectionLogger((line) => delegate.onLogMessage(line)).error(server.error.message);
  fail(server.error.message);
  return undefined;
}

/** The delegate for a Mosh session's SSH login, whose end does not end the session. */
class LoginDelegate extends ForwardingConnectionDelegate {
  hasFailed = false;
  #isSilent = false;

  /** The session goes on when the login is lost. */
  fallSilent(): void {
    this.#isSilent = true;
  }

  override onDisconnect(): void {}

  override onError(failure: ConnectionFailure): void {
    if (this.#isSilent) return;
    this.hasFailed = true;
    super.onError(failure);
  }

  override chooseKeyloomRegularPasskeys(
    ...args: Parameters<ConnectionDelegate["chooseKeyloomRegularPasskeys"]>
  ): void {
    this.hasFailed = true;
    super.chooseKeyloomRegularPasskeys(...args);
  }

  override chooseKeyloomSecurityPasskeys(
    ...args: Parameters<ConnectionDelegate["chooseKeyloomSecurityPasskeys"]>
  ): void {
    this.hasFailed = true;
    super.chooseKeyloomSecurityPasskeys(...args);
  }
}
