import { SshClient, type SshSessionInformation } from "#native/libvellmar/ssh-client.ts";
import { toSshError } from "#native/libvellmar/ssh-error.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import {
  ForwardingConnectionDelegate,
  HostChainHopDelegate,
} from "#shared/connecting/connection-delegates.ts";
import { ConnectionError, FORCED_TO_CLOSE_BY_USER } from "#shared/connecting/connection-error.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { ExecRefusedError, hasExecCrashRisk } from "#shared/connecting/exec-crash-risk.ts";
import {
  getDetectOSScriptByShellType,
  getOsFromSoftwareVersion,
  parseOS,
} from "#shared/connecting/host-os.ts";
import { type KeyEntry, selectKeys } from "#shared/connecting/key-selection.ts";
import { createKeySelectionFlow, type KeySelectionFlow } from "#shared/connecting/key-selection-flow.ts";
import { knownHostsFor } from "#shared/connecting/known-hosts-for.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { ExecResult, ShellType } from "#shared/connecting/service-provider.ts";
import type { Dispose } from "#shared/dispose.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import { resolveKeyloomContext } from "#shared/records/keyloom-context.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import type { MergedSshConfig } from "#shared/records/merged-ssh-config.ts";
import { decodeWithCharset, encodeWithCharset, isCharsetSupported } from "../charsets.ts";
import { AuthenticationAnswers } from "./authentication-answers.ts";
import { prepareSshKey } from "./choose-ssh-key.ts";
import { DeviceSignatures } from "./device-signatures.ts";
import type { HostChainConnector } from "./host-chain-connector.ts";
import { parseShellType, SHELL_PROBE } from "./remote-shell.ts";
import type { SshServices } from "./ssh-services.ts";
import { trySavedPassword } from "./try-saved-password.ts";

/** How often a login is tried again to which the server has not listened. */
const MOST_RETRIES = 3;

type Report = (delegate: ConnectionDelegate) => void;

/** One request that runs over a login. A session is told of the login's end; a command is rejected instead. */
interface Use {
  connection: Connection;
  isSession: boolean;
  ended: PromiseWithResolvers<void>;
  forgetAbort: Dispose;
}

/** What a request holds while it runs over a login. */
export interface LoginUse {
  readonly login: HostLogin;
  /** Resolves when the request's connection has received the last report from this login. */
  readonly ended: Promise<void>;
  /** Ends the request. The last request to end closes the login; with a failure, the session ends in an error. */
  end(failure?: ConnectionFailure): void;
}

/**
 * One login of a connection, shared by everything that runs over it. It begins with the first request and ends with
 * the last one, or when it is lost or cancelled, and reports its end once.
 */
export class HostLogin {
  /** Resolves when logged in; rejects if the login fails. */
  readonly ready: Promise<void>;
  /** Set once the login is over, whether it was ever ready or not. */
  error: Error | undefined;
  information: SshSessionInformation | undefined;
  #chain: HostChainConnector;
  #services: SshServices;
  #onEnd: () => void;
  #ready = Promise.withResolvers<void>();
  #ended = Promise.withResolvers<void>();
  #isCancelled = false;
  #hadSession = false;
  #hasReportedOs = false;
  #retries = 0;
  #uses = new Set<Use>();
  /** Forwards to the delegate of the login's current user. */
  #delegate: LoginDelegate;
  /** The connection as it is dialled: complete, and at the end of its host chain. */
  #connection: Connection;
  #config: MergedSshConfig;
  #client: SshClient | undefined;
  #signatures: DeviceSignatures | undefined;
  #agentKey: KeyEntry | undefined;
  #shellType: Promise<ShellType | null> | undefined;
  /** What to report when the client has closed on request. */
  #farewell: Report = (delegate) => delegate.onDisconnect();

  constructor(
    connection: Connection,
    { chain, services, onEnd }: { chain: HostChainConnector; services: SshServices; onEnd: () => void },
  ) {
    this.#chain = chain;
    this.#services = services;
    this.#onEnd = onEnd;
    this.ready = this.#ready.promise;
    this.ready.catch(() => {});
    this.#delegate = new LoginDelegate(connection.delegate, (report, error) => this.#conclude(report, error));
    const protocol = connection.protocol === "mosh" ? "mosh" : "ssh";
    this.#connection = connection.clone({ delegate: this.#delegate, protocol });
    this.#config = connection.host.getMergedSshConfig();
    // The first request is registered before anything can go wrong.
    queueMicrotask(() => {
      this.#run().catch(({ message }: Error) => {
        this.#connection.delegate.onError({ message, title: this.title });
      });
    });
  }

  get client(): SshClient {
    return this.#client!;
  }

  /**
   * Opens what the user wants of this login. The program's own questions to the host come after it, because there are
   * servers that allow a login one channel only.
   */
  async open<Opened>(opening: (client: SshClient) => Promise<Opened>): Promise<Opened> {
    const opened = await opening(this.client);
    void this.#detectOs();
    return opened;
  }

  /** The settings that are in effect for the host. */
  get config(): MergedSshConfig {
    return this.#config;
  }

  /** The key that programs on the host may use through the agent. */
  get agentKey(): KeyEntry | undefined {
    return this.#agentKey;
  }

  get signatures(): DeviceSignatures {
    return this.#signatures!;
  }

  get title(): string {
    const { host, username } = this.#connection;
    return `${username}@${host.address.trim()}:${this.#config.port}`;
  }

  use(connection: Connection, { isSession }: { isSession: boolean }): LoginUse {
    const ended = Promise.withResolvers<void>();
    const use: Use = { connection, isSession, ended, forgetAbort: () => {} };
    this.#uses.add(use);
    if (isSession) this.#hadSession = true;
    this.#speakToUser();
    use.forgetAbort = onAbortSignal(connection.signal, () => this.cancel());
    return { login: this, ended: ended.promise, end: (failure) => this.#endUse(use, failure) };
  }

  /** Runs a command. Command, input and output are text of the host's charset. */
  async exec(command: string, input = ""): Promise<ExecResult> {
    const { information, client } = this;
    const { charset } = this.#config;
    if (information && hasExecCrashRisk(information)) throw new ExecRefusedError();
    try {
      const { exitCode, output, errorOutput } = await client.exec(
        encodeWithCharset(command, charset),
        encodeWithCharset(input, charset),
      );
      const bytes = exitCode === 0 ? output : Buffer.concat([output, errorOutput]);
      return { exitCode, data: decodeWithCharset(bytes, charset) };
    } catch (error) {
      if (client.isOver) {
        // The reason will be reported in a moment, once the shells have delivered their remaining output.
        await this.#ended.promise;
        throw this.error;
      }
      const [, softwareVersion = "", comment = ""] =
        /^SSH-[^-]+-(\S+)(?: (.*))?$/.exec(information?.softwareVersion ?? "") ?? [];
      this.#services.execAnalytics.execChannelOpenFailed({ softwareVersion, comment });
      const { message, type, code } = toSshError(error);
      throw new ConnectionError(message, { type, code });
    }
  }

  /** The shell of the host's user; null if no command can be run. Detected only once. */
  getShellType(): Promise<ShellType | null> {
    this.#shellType ??= this.exec(SHELL_PROBE).then(
      ({ data }) => parseShellType(data),
      () => null,
    );
    return this.#shellType;
  }

  cancel(): void {
    this.#isCancelled = true;
    this.close((delegate) => delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER));
  }

  close(farewell: Report = (delegate) => delegate.onDisconnect()): void {
    if (this.error) return;
    this.#farewell = farewell;
    // The client ends its shells first, and then reports its own end.
    if (this.#client) this.#client.close();
    else farewell(this.#connection.delegate);
  }

  async #run(): Promise<void> {
    if (this.error) return;
    this.#connection = await this.#chain.connect(this.#connection);
    if (this.error) return this.#leaveChain();
    if (!(await this.#completeHost())) return this.cancel();

    const { host, delegate, perHostKeyloomContexts } = this.#connection;
    this.#config = host.getMergedSshConfig();
    const { identity, charset } = this.#config;
    if (!isCharsetSupported(charset)) {
      return delegate.onError({ message: `Charset "${charset}" is not supported`, title: this.title });
    }
    const context = resolveKeyloomContext(perHostKeyloomContexts, host);
    const selection = selectKeys(identity, context);
    if (selection.flow === "pending-security-passkey-selection") {
      return delegate.chooseKeyloomSecurityPasskeys(selection.securityPasskeys, null, []);
    }
    const flow = createKeySelectionFlow(selection, delegate);
    const [firstKey] = flow.configKeys;
    if (flow.shouldProcessKeyBeforeConnect && firstKey) {
      Object.assign(firstKey, await prepareSshKey(firstKey, delegate));
    }
    if (!this.error) this.#connect(flow);
  }

  /** Asks for what is missing; false when the user gives up. */
  async #completeHost(): Promise<boolean> {
    while (this.#connection.isHostMissingNecessaryFields()) {
      const { delegate, host } = this.#connection;
      const completed = await delegate.askUserNecessaryFields(host).catch(() => undefined);
      if (!completed || this.error) return false;
      this.#connection = this.#connection.clone({ host: completed });
    }
    return true;
  }

  #connect(flow: KeySelectionFlow): void {
    const connection = this.#connection;
    const { host, delegate } = connection;
    const { identity, port, env_variables } = this.#config;
    const dialled = this.#dialledAddress();
    this.#signatures = new DeviceSignatures(connection, flow.flow, this.#services.securityKeys);
    const answers = new AuthenticationAnswers({
      connection,
      server: { host: dialled.host, port },
      password: identity.password,
      flow,
      signatures: this.#signatures,
      cancel: () => this.cancel(),
    });
    this.#client = SshClient.connect({
      ...dialled,
      username: connection.username ?? "",
      password: identity.password,
      addressType: host.ip_version,
      keys: flow.configKeys,
      keepaliveInterval: connection.keepaliveInterval ?? this.#services.getKeepaliveInterval(),
      environmentVariables: Object.fromEntries(env_variables.map(({ name, value }) => [name, value])),
      knownhosts: knownHostsFor(host, connection.sshKnownHosts),
      knownhostAlias: KnownHost.buildHostName(host.address.trim(), port),
      excludedKeyExchanges: connection.featureSet.includes("ExcludeUnstablePQCKex")
        ? ["mlkem768x25519-sha256"]
        : [],
      logger: new ConnectionLogger((line) => delegate.onLogMessage(line)),
      knownhostsCallback: (...check) => answers.knownhostsCallback(...check),
      authInteractiveCallback: (methods) => answers.authInteractiveCallback(methods),
      keyboardInteractiveCallback: (...question) => answers.keyboardInteractiveCallback(...question),
      savedPasswordCallback: () => answers.savedPasswordCallback(),
      authKeyStateCallback: (...state) => answers.authKeyStateCallback(...state),
      verdictCallback: (...verdict) => answers.verdictCallback(...verdict),
      unusableKeyCallback: (reason) => answers.unusableKeyCallback(reason),
      authSignCallback: (data) => answers.authSignCallback(data),
      sessionInfoCallback: (information) => {
        this.information = information;
        flow.handleAuthInfo(answers.currentKey, information.softwareVersion);
        const os = getOsFromSoftwareVersion(information.softwareVersion);
        if (os) this.#reportOs(os);
      },
      userAwaitedCallback: (hasNotes) => delegate.onUserAwaited(hasNotes),
      connectCallback: () => {
        this.#agentKey = flow.getSshKeyForCallback(answers.currentKey);
        flow.handleConnected(answers.currentKey, host);
        delegate.onAnswersJudged("logged in");
        this.#ready.resolve();
      },
      disconnectCallback: () => {
        answers.end();
        this.#farewell(delegate);
      },
      errorCallback: (error) => {
        answers.end(error.isLoginRefused);
        if (this.#isCancelled) return this.#farewell(delegate);
        if (error.isTurnedAway && this.#retries < MOST_RETRIES) return this.#retry(flow);
        const { message, type: errorType, code: errorCode } = error;
        const softwareVersion = this.information?.softwareVersion;
        const { isLoginRefused } = error;
        const failure = { message, title: this.title, errorType, errorCode, softwareVersion, isLoginRefused };
        // Other passkeys only help if these were refused, and not already the login at a proxy.
        if (isLoginRefused && this.information) flow.handleError(failure, answers.currentKey);
        else delegate.onError(failure);
      },
    });
  }

  /**
   * Servers let about ten log in at a time, and hang up on most others. A workspace or a snippet can open many more at
   * once, perhaps through one jump host.
   */
  #retry(flow: KeySelectionFlow): void {
    this.#retries++;
    this.#client = undefined;
    const logger = new ConnectionLogger((line) => this.#connection.delegate.onLogMessage(line));
    logger.warning("The server has hung up at once. Trying again soon");
    // Logins that were turned away together must not come back together.
    setTimeout(() => this.error || this.#connect(flow), 1000 + 2000 * Math.random());
  }

  /** Behind a hop, the end of its forward replaces the address of the host, or of the host's proxy. */
  #dialledAddress() {
    const { host, chainedHostOverrides: hop } = this.#connection;
    const { proxy, port } = this.#config;
    const address = { host: host.address.trim(), port };
    if (!proxy) return hop ? { host: hop.address, port: hop.port } : address;
    const username = proxy.identity?.username?.trim() ?? "";
    const password = proxy.identity?.password ?? "";
    const login = { username, password, server: `${proxy.hostname.trim()}:${proxy.port}` };
    const begunAt = performance.now();
    return {
      ...address,
      proxy: {
        host: hop?.address ?? proxy.hostname.trim(),
        port: String(hop?.port ?? proxy.port),
        type: proxy.type === "socks" ? ("socks5" as const) : proxy.type,
        username,
        password,
        tryLogin: () => trySavedPassword(login, begunAt),
      },
    };
  }

  async #detectOs(): Promise<void> {
    if (!this.#connection.isDetectOSEnabled || this.#isOsKnown) return;
    const shell = await this.getShellType();
    const script = shell && getDetectOSScriptByShellType(shell);
    const result = script ? await this.exec(script).catch(() => undefined) : undefined;
    if (!this.error) this.#reportOs(result?.exitCode === 0 ? parseOS(result.data) : null);
  }

  get #isOsKnown(): boolean {
    return this.#connection.quick || this.#hasReportedOs || this.#connection.host.os_name !== "";
  }

  #reportOs(os: string | null): void {
    if (this.#isOsKnown) return;
    this.#hasReportedOs = true;
    this.#connection.delegate.onHostOSDetected(os);
  }

  #endUse(use: Use, failure: ConnectionFailure | undefined): void {
    if (this.error || !this.#uses.has(use)) return;
    const farewell: Report = (delegate) => (failure ? delegate.onError(failure) : delegate.onDisconnect());
    // A request that ends because the connection did is told so together with all others.
    if (this.#client?.isOver) {
      if (failure) this.#farewell = farewell;
      return;
    }
    if (this.#uses.size === 1) {
      this.close(farewell);
      return;
    }
    this.#uses.delete(use);
    use.forgetAbort();
    if (use.isSession) farewell(use.connection.delegate);
    this.#speakToUser();
    use.ended.resolve();
  }

  /** Questions go to a session rather than to a command that shares its login. */
  #speakToUser(): void {
    const uses = [...this.#uses];
    const { connection } = uses.find(({ isSession }) => isSession) ?? uses[0]!;
    this.#delegate.setDelegate(connection.delegate);
  }

  /** The delegates to tell of the end: those of the sessions, or of the commands if there was never a session. */
  get #listeners(): Iterable<ConnectionDelegate> {
    const uses = [...this.#uses];
    const concerned = this.#hadSession ? uses.filter(({ isSession }) => isSession) : uses.slice(0, 1);
    return new Set(concerned.map(({ connection }) => connection.delegate));
  }

  #conclude(report: Report, error: Error): void {
    if (this.error) return;
    this.error = error;
    this.#onEnd();
    this.#signatures?.withdraw();
    this.#client?.close();
    this.#leaveChain();
    for (const { forgetAbort } of this.#uses) forgetAbort();
    for (const delegate of this.#listeners) report(delegate);
    this.#ready.reject(error);
    this.#ended.resolve();
    for (const { ended } of this.#uses) ended.resolve();
  }

  #leaveChain(): void {
    const { delegate } = this.#connection;
    if (delegate instanceof HostChainHopDelegate) delegate.portForwarding.close();
  }
}

/** Receives a login's reports on behalf of its user, and treats the end of the session as the end of the login. */
class LoginDelegate extends ForwardingConnectionDelegate {
  #conclude: (report: Report, error: Error) => void;

  constructor(delegate: ConnectionDelegate, conclude: (report: Report, error: Error) => void) {
    super(delegate);
    this.#conclude = conclude;
  }

  override onDisconnect(reason?: string): void {
    this.#conclude((delegate) => delegate.onDisconnect(reason), new ConnectionAborted());
  }

  override onError(failure: ConnectionFailure): void {
    const { message, errorType: type, errorCode: code, isLoginRefused } = failure;
    const error = new ConnectionError(message, { type, code, isLoginRefused });
    this.#conclude((delegate) => delegate.onError(failure), error);
  }

  override chooseKeyloomRegularPasskeys(
    ...choice: Parameters<ConnectionDelegate["chooseKeyloomRegularPasskeys"]>
  ): void {
    this.#conclude((delegate) => delegate.chooseKeyloomRegularPasskeys(...choice), new ConnectionAborted());
  }

  override chooseKeyloomSecurityPasskeys(
    ...choice: Parameters<ConnectionDelegate["chooseKeyloomSecurityPasskeys"]>
  ): void {
    this.#conclude((delegate) => delegate.chooseKeyloomSecurityPasskeys(...choice), new ConnectionAborted());
  }
}
