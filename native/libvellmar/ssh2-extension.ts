import type { Duplex } from "node:stream";
import type { Client, ClientChannel, SFTPWrapper } from "ssh2";
import { pack } from "./wire-format.ts";

/**
 * Adds what `ssh2` lacks for us, and is the only place that knows its internals: login steps that wait for a
 * person, certificates, externally signed keys, and requests whose refusal must not end the session. Check this
 * file against the package whenever its version changes.
 */
interface Insides {
  _protocol: {
    _kex: { sessionID: Buffer };
    _kexinit: Buffer | undefined;
    _queue: Buffer[] | undefined;
    _authsQueue: string[];
    _debug: ((line: string) => void) | undefined;
    _cipher: { encrypt(packet: Buffer): void };
    _packetRW: {
      write: { allocStart: number; alloc(size: number): Buffer; finalize(packet: Buffer): Buffer };
    };
    _onHeader(header: IdentificationLine): void;
    _handlers: {
      SERVICE_ACCEPT(protocol: unknown, name: string): void;
      EXT_INFO(protocol: unknown, extensions: { name: string; algs?: string[] }[]): void;
      USERAUTH_SUCCESS(protocol: unknown): void;
      USERAUTH_FAILURE(protocol: unknown, methods: string[], isPartial: boolean): void;
      USERAUTH_PK_OK(): void;
      USERAUTH_PASSWD_CHANGEREQ(): void;
      USERAUTH_INFO_REQUEST(protocol: unknown, name: string, instruction: string, prompts: Prompt[]): void;
    };
    authNone(username: string): void;
    authPassword(username: string, password: string): void;
    authKeyboard(username: string): void;
    authInfoRes(answers: string[]): void;
    session(id: number, window: number, packetSize: number): void;
    env(id: number, name: string, value: string, wantsReply: boolean): void;
    openssh_agentForward(id: number, wantsReply: boolean): void;
    pty(
      id: number,
      rows: number,
      columns: number,
      height: number,
      width: number,
      term: string,
      modes: Buffer | null,
      wantsReply: boolean,
    ): void;
    shell(id: number, wantsReply: boolean): void;
    exec(id: number, command: Uint8Array, wantsReply: boolean): void;
  };
  _chanMgr: { add(opened: { (error?: Error, channel?: Session): void; type?: string }): number };
  _agent: { getStream(answer: (error: Error | undefined, stream?: Duplex) => void): void } | undefined;
  _agentFwdEnabled: boolean;
  _resetKA(): void;
}

interface IdentificationLine {
  identRaw: string;
  versions: { protocol: string; software: string };
}

interface Prompt {
  prompt: string;
  echo: boolean;
}

type Session = ClientChannel & {
  subtype: string;
  outgoing: { id: number };
  _callbacks: ((hadError: boolean | Error) => void)[];
};

const insides = (client: Client) => client as unknown as Insides;

/** The server's reply to an attempt: "success", or the methods that it would still accept. */
export type LoginVerdict = "success" | LoginRefusal;

export interface LoginRefusal {
  methods: string[];
  /** The attempt succeeded, but another method is required too. */
  isPartial: boolean;
  isPasswordExpired?: boolean;
}

interface LoginQuestions {
  name: string;
  instruction: string;
  prompts: Prompt[];
}

type LoginReply = LoginVerdict | LoginQuestions | "key accepted";

const USERAUTH_REQUEST = 50;

/** Drives a client's login one awaited step at a time. Create it right after `client.connect`. */
export class LoginSteps {
  /** Fulfilled once the keys are exchanged and the server waits for the first step. */
  readonly started: Promise<void>;
  /** The signature algorithms that the server names; none when it is too old to tell. */
  signatureAlgorithms: string[] = [];
  #protocol: Insides["_protocol"];
  #username: string;
  #methods: string[] = [];
  #reply = Promise.withResolvers<LoginReply>();

  constructor(client: Client, username: string) {
    this.#protocol = insides(client)._protocol;
    this.#username = username;
    const handlers = this.#protocol._handlers;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.started = promise;
    const succeed = handlers.USERAUTH_SUCCESS;
    Object.assign(handlers, {
      SERVICE_ACCEPT: () => resolve(),
      EXT_INFO: (_protocol, extensions) => {
        const algorithms = extensions.find(({ name }) => name === "server-sig-algs")?.algs;
        if (algorithms) this.signatureAlgorithms = algorithms;
      },
      USERAUTH_SUCCESS: (protocol) => {
        succeed(protocol);
        this.#reply.resolve("success");
      },
      USERAUTH_FAILURE: (_protocol, methods, isPartial) => {
        this.#methods = methods;
        this.#reply.resolve({ methods, isPartial });
      },
      USERAUTH_PK_OK: () => this.#reply.resolve("key accepted"),
      // We cannot change an expired password here, but the other login methods may still work.
      USERAUTH_PASSWD_CHANGEREQ: () => {
        const methods = this.#methods.filter((method) => method !== "password");
        this.#reply.resolve({ methods, isPartial: false, isPasswordExpired: true });
      },
      USERAUTH_INFO_REQUEST: (_protocol, name, instruction, prompts) =>
        this.#reply.resolve({ name, instruction, prompts }),
    } satisfies Insides["_protocol"]["_handlers"]);
  }

  tryNothing(): Promise<LoginVerdict> {
    return this.#request(() => this.#protocol.authNone(this.#username));
  }

  tryPassword(password: string): Promise<LoginVerdict> {
    return this.#request(() => this.#protocol.authPassword(this.#username, password));
  }

  tryQuestions(): Promise<LoginVerdict | LoginQuestions> {
    return this.#request(() => this.#protocol.authKeyboard(this.#username));
  }

  answerQuestions(answers: string[]): Promise<LoginVerdict | LoginQuestions> {
    return this.#step(() => this.#protocol.authInfoRes(answers));
  }

  /** Asks whether the server would accept a key. For a certificate, `algorithm` is the certificate's own. */
  offerKey(algorithm: string, publicKey: Buffer): Promise<LoginVerdict | "key accepted"> {
    return this.#request(() => this.#sendKeyRequest(this.#keyRequest(false, algorithm, publicKey)));
  }

  /** The text that a key signs to log in. */
  textToSign(algorithm: string, publicKey: Buffer): Buffer {
    return Buffer.concat([pack(this.#protocol._kex.sessionID), this.#keyRequest(true, algorithm, publicKey)]);
  }

  /** `signature` holds the name of the signature algorithm and all that follows it. */
  tryKey(algorithm: string, publicKey: Buffer, signature: Buffer): Promise<LoginVerdict> {
    const request = this.#keyRequest(true, algorithm, publicKey);
    return this.#request(() => this.#sendKeyRequest(Buffer.concat([request, pack(signature)])));
  }

  #request<Reply extends LoginReply>(send: () => void): Promise<Reply> {
    // The package matches replies by this queue. A new request supersedes one that still had open questions.
    this.#protocol._authsQueue.length = 0;
    return this.#step(send);
  }

  #step<Reply extends LoginReply>(send: () => void): Promise<Reply> {
    this.#reply = Promise.withResolvers();
    send();
    return this.#reply.promise as Promise<Reply>;
  }

  #keyRequest(isSigned: boolean, algorithm: string, publicKey: Buffer): Buffer {
    return Buffer.concat([
      Buffer.from([USERAUTH_REQUEST]),
      pack(this.#username, "ssh-connection", "publickey"),
      Buffer.from([isSigned ? 1 : 0]),
      pack(algorithm, publicKey),
    ]);
  }

  #sendKeyRequest(payload: Buffer): void {
    const protocol = this.#protocol;
    protocol._authsQueue.push("publickey");
    const writer = protocol._packetRW.write;
    const start = writer.allocStart;
    const packet = writer.alloc(payload.length);
    packet.set(payload, start);
    const finished = writer.finalize(packet);
    // During a key exchange all other packets must wait.
    if (protocol._kexinit === undefined) {
      protocol._cipher.encrypt(finished);
    } else {
      protocol._queue ??= [];
      protocol._queue.push(finished);
    }
  }
}

/** Calls `listener` with the server's identification line, once it has arrived. */
export function onIdentification(client: Client, listener: (line: IdentificationLine) => void): void {
  const protocol = insides(client)._protocol;
  const proceed = protocol._onHeader;
  protocol._onHeader = (line) => {
    proceed(line);
    listener(line);
  };
}

/**
 * Gives the server's list of algorithms that was compared with ours last: after a failed negotiation, the list that
 * has nothing in common with ours. The package shows these lists only in its debug output.
 */
export function watchServerOffer(client: Client): () => string[] {
  const protocol = insides(client)._protocol;
  let offer: string[] = [];
  protocol._debug = (line) => {
    const list = /^Handshake: \(remote\) [^:]+: (.*)$/s.exec(line)?.[1];
    if (list !== undefined) offer = list.split(",");
  };
  // From then on, debug output would cost a string for every packet.
  client.once("handshake", () => {
    protocol._debug = undefined;
  });
  return () => offer;
}

/**
 * Call this whenever something arrives after the login. The package itself only counts answers to keepalives, which an
 * upload can hold up for minutes.
 */
export const noteSignOfLife = (client: Client): void => insides(client)._resetKA();

/** As much as the package itself would grant a channel. */
const WINDOW_SIZE = 2 * 1024 * 1024;
const PACKET_SIZE = 32 * 1024;

export interface RemoteTerminal {
  rows: number;
  columns: number;
  term: string;
  /** The host's line editing must know this, or Backspace removes only the last byte of a character. */
  isUtf8: boolean;
}

/** The terminal mode IUTF8 (RFC 8160) switched on, then the end of the list of modes. */
const UTF8_MODES = Buffer.concat([Buffer.from([42]), pack(1), Buffer.from([0])]);

export interface SessionOptions {
  environment: Record<string, string>;
  terminal?: RemoteTerminal;
  /** Serves the keys that programs on the host may use. */
  agent?: () => Duplex;
}

/** Runs a command, or the user's shell when there is none. */
export async function openSession(
  client: Client,
  command: Uint8Array | undefined,
  { environment, terminal, agent }: SessionOptions,
): Promise<ClientChannel> {
  const { _chanMgr: channels, _protocol: protocol } = insides(client);
  const session = await new Promise<Session>((resolve, reject) => {
    const id = channels.add(
      Object.assign((error?: Error, channel?: Session) => (channel ? resolve(channel) : reject(error)), {
        type: "session",
      }),
    );
    protocol.session(id, WINDOW_SIZE, PACKET_SIZE);
  });
  const { id } = session.outgoing;
  // Servers refuse variables and agents by default. No reply is requested, so a refusal does not end the session.
  for (const [name, value] of Object.entries(environment)) protocol.env(id, name, value, false);
  if (agent) {
    insides(client)._agent = { getStream: (answer) => answer(undefined, agent()) };
    insides(client)._agentFwdEnabled = true;
    protocol.openssh_agentForward(id, false);
  }
  // A shell also works without a terminal, so that reply is not awaited either.
  if (terminal) {
    const { rows, columns, term, isUtf8 } = terminal;
    protocol.pty(id, rows, columns, 0, 0, term, isUtf8 ? UTF8_MODES : null, false);
  }
  const { promise: answer, resolve, reject } = Promise.withResolvers<void>();
  session._callbacks.push((hadError) =>
    hadError
      ? reject(new Error(`The server has refused to run ${command ? "the command" : "a shell"}`))
      : resolve(),
  );
  if (command) protocol.exec(id, command, true);
  else protocol.shell(id, true);
  session.subtype = command ? "exec" : "shell";
  try {
    await answer;
  } catch (error) {
    session.close();
    throw error;
  }
  return session;
}

interface SftpInsides {
  _maxReadLen: number;
  _maxWriteLen: number;
  _protocol: { channelWindowAdjust(id: number, bytes: number): void };
  outgoing: { id: number };
  _extensions: Record<string, string>;
}

/** The most that the server reads or writes for one request. */
export function largestSftpRequest(sftp: SFTPWrapper): number {
  const { _maxReadLen, _maxWriteLen } = sftp as unknown as SftpInsides;
  return Math.min(_maxReadLen, _maxWriteLen);
}

/**
 * Lets the server send more before it waits for us. The package fixes a channel's window at 2 MB, which holds
 * back downloads from a distant host. It only ever replaces what it has counted, so an extra grant lasts.
 */
export function widenSftpWindow(sftp: SFTPWrapper, bytes: number): void {
  const { _protocol, outgoing } = sftp as unknown as SftpInsides;
  _protocol.channelWindowAdjust(outgoing.id, bytes);
}

/** Whether the server can rename a file over another. Its ordinary rename refuses that. */
export function canRenameOver(sftp: SFTPWrapper): boolean {
  return (sftp as unknown as SftpInsides)._extensions["posix-rename@openssh.com"] === "1";
}
