import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { constants } from "node:os";
import {
  type Algorithms,
  Client,
  type ClientChannel,
  type ServerHostKeyAlgorithm,
  type SFTPWrapper,
} from "ssh2";
import type { IpVersion } from "#shared/records/host.ts";
import { lookupIn } from "./address-families.ts";
import { explainAlgorithmMismatch } from "./algorithm-mismatch.ts";
import { bannerReader } from "./banner-reader.ts";
import {
  checkHostKey,
  describeHostKey,
  type HostKey,
  type HostKeyCheck,
  type KnownHostLine,
  knownKeyTypes,
} from "./known-hosts.ts";
import { countPacketGarbage } from "./packet-garbage.ts";
import {
  type Forward,
  type ForwardingRule,
  forwardDynamicPort,
  forwardLocalPort,
  forwardRemotePort,
} from "./port-forwarding.ts";
import { type Proxy, passProxy } from "./proxy.ts";
import { Sftp } from "./sftp.ts";
import { acknowledgeAtOnce } from "./socket-options.ts";
import { type AgentSigner, type SshAgentStorage, serveAgent } from "./ssh-agent.ts";
import { SshError, toSshError } from "./ssh-error.ts";
import { Login, type LoginCallbacks, type LoginOptions } from "./ssh-login.ts";
import {
  LoginSteps,
  noteSignOfLife,
  onIdentification,
  openSession,
  type RemoteTerminal,
  type SessionOptions,
  watchServerOffer,
} from "./ssh2-extension.ts";

export interface SshSessionInformation {
  /** The server's whole identification line. */
  softwareVersion: string;
  protocolVersion: string;
}

export interface SshClientOptions extends LoginOptions {
  host: string;
  port: number;
  username: string;
  addressType: IpVersion;
  proxy?: Proxy;
  /** In seconds; 0 is off. */
  keepaliveInterval: number;
  environmentVariables: Record<string, string>;
  knownhosts: readonly KnownHostLine[];
  /** The name to look the server's key up under, whatever address is dialled. */
  knownhostAlias: string;
  excludedKeyExchanges: string[];
  /** How long a server may be silent during the login, in milliseconds; questions to the user do not count. */
  silenceLimit?: number;

  /** Called for every host key except the known one. */
  knownhostsCallback(check: HostKeyCheck, key: HostKey): Promise<boolean>;
  sessionInfoCallback(information: SshSessionInformation): void;
  /**
   * The login takes so long that the server may wait for its user to confirm it elsewhere. With notes, it has said so
   * itself.
   */
  userAwaitedCallback(hasNotes: boolean): void;
  connectCallback(): void;
  /** Called after a requested close or the shell's exit. Exactly one of this and `errorCallback` is called. */
  disconnectCallback(): void;
  errorCallback(error: SshError): void;
}

interface ShellOptions {
  ptyOptions: RemoteTerminal;
  agentOptions?: { storage: SshAgentStorage; onSignCallback: AgentSigner };
  dataCallback(data: Buffer): void;
  disconnectCallback(status: number, signal?: string): void;
  /** Whether the last thing that was typed asks the shell to end. */
  hasAskedForEnd(): boolean;
  /** No more output will follow: the shell has ended, or with an error the whole connection has. */
  finalizeCallback(error?: SshError): void;
}

export interface ShellChannel {
  sendData(data: Uint8Array): void;
  sendSize(columns: number, rows: number): void;
  /** Output waits on the host, not in memory, until `resume` is called. */
  pause(): void;
  resume(): void;
  close(): void;
}

interface CommandResult {
  exitCode: number;
  output: Buffer;
  errorOutput: Buffer;
}

const SILENCE_LIMIT = 30_000;
/** How many times longer a server may wait for a confirmation. OpenSSH gives a login two minutes in all. */
const CONFIRMATION_FACTOR = 4;
/** A command's output is collected in memory, which other sessions need too. */
const MAX_COMMAND_OUTPUT = 128 * 1024 * 1024;
/** How long to wait for the server to close its side of the connection. */
const HANG_UP_LIMIT = 1000;

/** One login on one server, and all that runs over it. */
export class SshClient {
  #options: SshClientOptions;
  #socket: Socket;
  #client = new Client();
  #login: Login | undefined;
  #hostKey: Buffer | undefined;
  #questions = 0;
  #isLoggedIn = false;
  /** Shells that the host has not ended yet; each tells whether its user has asked for that. */
  #runningShells = new Map<ClientChannel, () => boolean>();
  #hadShell = false;
  #hasEnded = false;
  /** The server was reached, and has said nothing yet, or that it has no room. */
  #isUnheard = false;
  /** The first failure; later ones are only its consequences. */
  #failure: SshError | undefined;
  /** The error with which everything on this connection ends, once it is lost. */
  #lost: SshError | undefined;
  /** The reject functions of the operations that are still waiting for an answer. */
  #pending = new Set<(error: SshError) => void>();
  #shells = new Map<Promise<void>, () => void>();
  #forwards = new Set<Forward>();
  /** Set by the first forward. */
  #acknowledging: Promise<void> | undefined;

  /** Connects and logs in, reporting progress through the callbacks. */
  static connect(options: SshClientOptions): SshClient {
    return new SshClient(options);
  }

  private constructor(options: SshClientOptions) {
    this.#options = options;
    const { host, port, proxy, addressType, silenceLimit = SILENCE_LIMIT } = options;
    // In a host chain the dialled address is a local forward, which means nothing to the user.
    this.#options.logger.user(
      `Connecting to ${options.knownhostAlias}${proxy ? ` through ${proxy.host}:${proxy.port}` : ""}`,
    );
    this.#socket = connect({
      host: proxy?.host ?? host,
      port: Number(proxy?.port ?? port),
      lookup: lookupIn(addressType),
      // Without it every keystroke waits for the answer to the one before it.
      noDelay: true,
      // With the system's own times, as `ssh` has it: a line that has died silently is noticed in the end.
      keepAlive: true,
    })
      .setTimeout(silenceLimit)
      .on("timeout", () => this.#onSilence(silenceLimit))
      .on("error", (error) => this.#fail(error))
      .on("close", () => this.#onClose());
    this.#run().catch((error) => this.#fail(error));
  }

  /** Whether the connection has ended, even if that has not been reported yet. */
  get isOver(): boolean {
    return this.#hasEnded || this.#socket.destroyed;
  }

  /** The numeric address that was reached. */
  get address(): string {
    return this.#socket.remoteAddress ?? "";
  }

  async exec(command: Uint8Array, input?: Uint8Array): Promise<CommandResult> {
    const channel = await this.#untilEnd(openSession(this.#client, command, this.#sessionOptions));
    const { promise: ended, resolve, reject } = Promise.withResolvers<number>();
    let room = MAX_COMMAND_OUTPUT;
    const gather = (stream: NodeJS.ReadableStream) => {
      const pieces: Buffer[] = [];
      stream.on("data", (data: Buffer) => {
        room -= data.length;
        if (room >= 0) return pieces.push(data);
        reject(new Error("The command has printed more than can be taken"));
        return channel.close();
      });
      return pieces;
    };
    const [output, errorOutput] = [gather(channel), gather(channel.stderr)];
    // Close the input, so that a command that reads it does not wait for ever.
    channel.end(input);
    channel.once("close", (code: number | null, signal?: string) => resolve(exitStatus(code, signal) ?? 255));
    const exitCode = await this.#untilEnd(ended);
    return { exitCode, output: Buffer.concat(output), errorOutput: Buffer.concat(errorOutput) };
  }

  async shell(options: ShellOptions): Promise<ShellChannel> {
    const { ptyOptions, agentOptions } = options;
    const channel = await this.#untilEnd(
      openSession(this.#client, undefined, {
        ...this.#sessionOptions,
        terminal: ptyOptions,
        agent: agentOptions && (() => serveAgent(agentOptions.storage, agentOptions.onSignCallback)),
      }),
    );
    const { promise: delivered, resolve } = Promise.withResolvers<void>();
    const finish = (code?: number | null, signal?: string) => {
      if (!this.#shells.delete(delivered)) return;
      const status = exitStatus(code, signal);
      if (status !== undefined) options.disconnectCallback(status, signal);
      options.finalizeCallback(this.#lost);
      resolve();
    };
    this.#shells.set(delivered, finish);
    this.#runningShells.set(channel, options.hasAskedForEnd);
    this.#hadShell = true;
    channel
      .on("data", options.dataCallback)
      .on("error", () => {})
      .once("exit", () => this.#runningShells.delete(channel))
      .once("close", (code?: number | null, signal?: string) => {
        // A shell that ends without a status has still ended by itself, unless the whole connection broke off.
        if (!this.isOver) this.#runningShells.delete(channel);
        finish(code, signal);
      })
      .stderr.on("data", options.dataCallback);
    return {
      sendData: (data) => {
        if (channel.writable) channel.write(data);
      },
      sendSize: (columns, rows) => channel.setWindow(rows, columns, 0, 0),
      pause: () => channel.pause(),
      resume: () => channel.resume(),
      close: () => {
        this.#runningShells.delete(channel);
        channel.close();
        finish();
      },
    };
  }

  localPortForwarding(rule: ForwardingRule): Promise<Forward> {
    return this.#keepForward(forwardLocalPort(this.#client, rule));
  }

  remotePortForwarding(rule: ForwardingRule): Promise<Forward> {
    return this.#keepForward(forwardRemotePort(this.#client, rule));
  }

  dynamicPortForwarding(rule: Omit<ForwardingRule, "host" | "hostPort">): Promise<Forward> {
    return this.#keepForward(forwardDynamicPort(this.#client, rule));
  }

  async sftp(): Promise<Sftp> {
    const opening = new Promise<SFTPWrapper>((resolve, reject) =>
      this.#client.sftp((error, sftp) => (error ? reject(error) : resolve(sftp))),
    );
    return new Sftp(await this.#untilEnd(opening));
  }

  /** Ends the login and all that runs over it at once. */
  close(): void {
    this.#end();
  }

  async #run(): Promise<void> {
    const { host, port, proxy, username } = this.#options;
    await once(this.#socket, "connect");
    if (proxy) await passProxy(this.#socket, proxy, host, port);
    this.#isUnheard = true;
    this.#socket.once("data", (data) => {
      const [greeting] = /^[ -~]{0,200}/.exec(data.toString("latin1"))!;
      if (greeting && !greeting.startsWith("SSH-")) this.#options.logger.user(`The server says: ${greeting}`);
      this.#isUnheard = noRoom.test(greeting);
    });
    sendTogether(this.#socket);
    let serverOffer = (): string[] => [];
    const readBanner = bannerReader();
    this.#client
      .on("error", (error) => this.#fail(explainAlgorithmMismatch(error, serverOffer()) ?? error))
      .on("banner", (text) => {
        this.#login!.hasNotes = true;
        for (const line of readBanner(text)) this.#options.logger.user(line);
      })
      .connect({
        sock: this.#socket,
        username,
        // The package's timeout would also run while the user reads a fingerprint.
        readyTimeout: 0,
        keepaliveInterval: this.#options.keepaliveInterval * 1000,
        algorithms: this.#algorithms(),
        hostVerifier: (key: Buffer, answer: (isAccepted: boolean) => void) => {
          // During rekeying the package sends broken packets until it has an answer, so answer synchronously.
          if (this.#hostKey) return this.#isStillTheHost(key);
          this.#verifyHostKey(Buffer.from(key))
            .then(answer)
            .catch((error) => this.#fail(error));
        },
      });
    serverOffer = watchServerOffer(this.#client);
    const steps = new LoginSteps(this.#client, username);
    this.#login = new Login(steps, { ...this.#options, ...this.#askingCallbacks() });
    onIdentification(this.#client, ({ identRaw, versions }) => {
      const softwareVersion = identRaw.trim();
      this.#options.logger.debug(`The server is ${softwareVersion}`);
      this.#options.sessionInfoCallback({ softwareVersion, protocolVersion: versions.protocol });
    });
    await steps.started;

    this.#options.logger.user(`Logging in as "${username}"`);
    if (!(await this.#login.run())) {
      const refusal = new SshError("The server has refused the login", 2);
      refusal.isLoginRefused = true;
      throw refusal;
    }
    this.#isLoggedIn = true;
    this.#socket.on("data", ({ length }) => {
      countPacketGarbage(length);
      noteSignOfLife(this.#client);
    });
    this.#options.logger.user("Logged in");
    this.#options.connectCallback();
  }

  #algorithms(): Algorithms {
    const { knownhosts, knownhostAlias, excludedKeyExchanges } = this.#options;
    // Prefer the types of the known keys: a key of another type would appear to have changed.
    const known = knownKeyTypes(knownhosts, knownhostAlias);
    const isKnown = (name: string) => known.includes(name.replace(/^rsa-sha2-.*/, "ssh-rsa"));
    return {
      serverHostKey: [
        ...hostKeyAlgorithms.filter(isKnown),
        ...hostKeyAlgorithms.filter((name) => !isKnown(name)),
      ],
      kex: { append: oldKeyExchanges, prepend: [], remove: excludedKeyExchanges },
      cipher: { append: oldCiphers, prepend: [], remove: [] },
    } as Algorithms;
  }

  /** Keys are exchanged again from time to time; the user's answer holds for the whole session. */
  #isStillTheHost(key: Buffer): boolean {
    const isSame = this.#hostKey!.equals(key);
    if (!isSame) this.#fail(new SshError("The server has changed its key during the session", 2));
    return isSame;
  }

  async #verifyHostKey(key: Buffer): Promise<boolean> {
    const { knownhosts, knownhostAlias } = this.#options;
    const check = checkHostKey(knownhosts, knownhostAlias, key);
    if (check !== "match") {
      const isAccepted = await this.#ask(this.#options.knownhostsCallback(check, describeHostKey(key)));
      if (check === "failure") throw new SshError("The key of the server has been revoked", 2);
      if (!isAccepted) this.close();
    }
    if (this.#hasEnded) throw closed();
    this.#hostKey = key;
    return true;
  }

  #askingCallbacks(): Pick<
    LoginCallbacks,
    "authInteractiveCallback" | "keyboardInteractiveCallback" | "authSignCallback"
  > {
    const options = this.#options;
    return {
      authInteractiveCallback: (methods) => this.#ask(options.authInteractiveCallback(methods)),
      keyboardInteractiveCallback: (...question) =>
        this.#ask(options.keyboardInteractiveCallback(...question)),
      authSignCallback: (data) => this.#ask(options.authSignCallback(data)),
    };
  }

  /** Waits for the user's answer, pausing the timeout for a silent server meanwhile. */
  async #ask<Answer>(question: Promise<Answer>): Promise<Answer> {
    this.#questions++;
    this.#socket.setTimeout(0);
    const answer = await question;
    this.#questions--;
    if (this.#hasEnded) throw closed();
    if (this.#login) this.#login.isLeftToUser = false;
    if (this.#questions === 0) this.#socket.setTimeout(this.#options.silenceLimit ?? SILENCE_LIMIT);
    return answer;
  }

  /**
   * A server that has begun the login may be waiting for its user: to confirm it on a phone, for example. After the login
   * it may be preparing the session.
   */
  #onSilence(limit: number): void {
    this.#isUnheard = false;
    // A server that has not even said how to log in only waits for a user whom it has told so.
    const isBegun = this.#isLoggedIn || this.#login?.hasNotes || this.#login?.methods.length !== 0;
    if (!this.#login || !isBegun || !this.#login.canAwaitUser || this.#login.isLeftToUser) {
      const silence = new SshError("The server does not answer", 1);
      if (!this.#isLoggedIn && this.#login?.isLeftToUser) silence.isLoginRefused = true;
      this.#fail(silence);
      return;
    }
    this.#login.isLeftToUser = true;
    this.#socket.setTimeout(CONFIRMATION_FACTOR * limit);
    if (this.#isLoggedIn) return;
    this.#options.logger.user("The server may wait for you to confirm the login elsewhere");
    this.#options.userAwaitedCallback(this.#login.hasNotes);
  }

  get #sessionOptions(): SessionOptions {
    return { environment: this.#options.environmentVariables };
  }

  #untilEnd<Value>(work: Promise<Value>): Promise<Value> {
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    if (this.#hasEnded) reject(closed());
    this.#pending.add(reject);
    work
      .then(resolve, (error: Error) => reject(new SshError(error.message.replace("(SSH) ", ""), 2)))
      .finally(() => {
        this.#pending.delete(reject);
        // From the first answer after the login, a silent connection is one that nobody uses.
        this.#socket.setTimeout(0);
      });
    return promise;
  }

  async #keepForward(opening: Promise<Forward>): Promise<Forward> {
    // The port may open just after the connection has ended.
    opening.then((forward) => this.#hasEnded && forward.close()).catch(() => {});
    const forward = await this.#untilEnd(opening);
    // Without a shell, a server does not hurry with small packets.
    this.#acknowledging ??= acknowledgeAtOnce(this.#socket).catch(({ message }: Error) =>
      this.#options.logger.debug(`Forwards may be slow: ${message}`),
    );
    this.#forwards.add(forward);
    forward.closed.then(() => this.#forwards.delete(forward));
    return forward;
  }

  #fail(error: unknown): void {
    this.#failure ??= toSshError(error);
    this.#hangUp();
  }

  #hangUp(): void {
    // After a failure no more protocol messages can be sent.
    if (!this.#failure) this.#client.end();
    if (this.#socket.connecting) this.#socket.destroy();
    else this.#socket.destroySoon();
    const timer = setTimeout(() => this.#socket.destroy(), HANG_UP_LIMIT);
    this.#socket.once("close", () => clearTimeout(timer));
  }

  async #onClose(): Promise<void> {
    if (this.#hasEnded) return;
    const failure = this.#failure ?? new SshError("The server has closed the connection", 1);
    failure.isTurnedAway = this.#isUnheard;
    const end = failure.isServersWord
      ? "the server has said why"
      : this.#failure
        ? "the line was lost"
        : "the server has hung up";
    if (!this.#isLoggedIn && this.#login?.isRefusedBy(end)) failure.isLoginRefused = true;
    // Some servers disconnect as soon as the shell has ended. That is only an error if something else was running.
    const isInUse = this.#runningShells.size + this.#forwards.size + this.#pending.size > 0;
    const isLeft = end !== "the line was lost" && this.#isLeftByUser;
    if (!isLeft && (!this.#hadShell || isInUse)) this.#lost = failure;
    this.#stopAll(failure);
    // The host's last output is still on its way to the terminal.
    await Promise.all(this.#shells.keys());
    this.#end();
  }

  #end(): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.#stopAll(closed());
    this.#hangUp();
    const failure = this.#lost;
    if (!failure) this.#lost = closed();
    for (const finish of this.#shells.values()) finish();
    if (this.#login && failure?.isLoginRefused) {
      const { logger } = this.#options;
      logger.debug(`Authentication that can continue: ${this.#login.methods.join(",")}`);
      logger.error("No more authentication methods to try");
    }
    if (failure) this.#options.errorCallback(failure);
    else this.#options.disconnectCallback();
  }

  /** Network devices answer "exit" by ending the whole connection, and their shells never end. */
  get #isLeftByUser(): boolean {
    const shells = [...this.#runningShells.values()];
    return (
      shells.length > 0 && shells.every((hasAskedForEnd) => hasAskedForEnd()) && this.#forwards.size === 0
    );
  }

  #stopAll(reason: SshError): void {
    for (const forward of this.#forwards) forward.close();
    for (const fail of this.#pending) fail(reason);
  }
}

/** How OpenSSH says that too many are logging in, before and since its version 9.8. */
const noRoom = /^(?:Exceeded MaxStartups|Not allowed at this time)/;

const closed = () => new SshError("The connection was closed", 1);

const hostKeyAlgorithms: ServerHostKeyAlgorithm[] = [
  "ssh-ed25519",
  "ecdsa-sha2-nistp256",
  "ecdsa-sha2-nistp384",
  "ecdsa-sha2-nistp521",
  "rsa-sha2-512",
  "rsa-sha2-256",
  "ssh-rsa",
];
/** Many routers support nothing better; every other server agrees on an algorithm listed before these. */
const oldKeyExchanges = ["diffie-hellman-group-exchange-sha1", "diffie-hellman-group14-sha1"];
const oldCiphers = ["aes256-cbc", "aes192-cbc", "aes128-cbc"];

/** A program that was ended by a signal has the status that a shell would show. */
function exitStatus(code: number | null | undefined, signal?: string): number | undefined {
  if (code !== null) return code;
  return 128 + (constants.signals[signal as NodeJS.Signals] ?? 0);
}

/**
 * Batches the writes of one event loop turn. An SFTP request spans many SSH packets, and a busy forward sends small
 * ones for many connections: each batch costs one system call.
 */
function sendTogether(socket: Socket): void {
  const write = socket.write.bind(socket) as (data: Buffer) => boolean;
  let isGathering = false;
  socket.write = ((data: Buffer) => {
    if (!isGathering) {
      isGathering = true;
      socket.cork();
      setImmediate(() => {
        isGathering = false;
        socket.uncork();
      });
    }
    countPacketGarbage(data.length);
    return write(data);
  }) as Socket["write"];
}
