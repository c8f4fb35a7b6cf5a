import { connect, type Socket } from "node:net";
import type { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import type { PtyOptions } from "#shared/connecting/service-provider.ts";
import type { IpVersion } from "#shared/records/host.ts";
import { lookupIn } from "./address-families.ts";
import { readUrgentDataInLine } from "./socket-options.ts";
import { type SshError, toSshError } from "./ssh-error.ts";

interface TelnetOptions {
  host: string;
  port: number;
  addressType: IpVersion;
  username: string;
  password: string;
  ptyOptions: PtyOptions;
  logger: ConnectionLogger;
  connectCallback(): void;
  dataCallback(bytes: Buffer): void;
  /** The connection could not be made, or was lost. */
  errorCallback(error: SshError): void;
  /** One of the two sides has closed the connection: the server, or this one by `close`. */
  disconnectCallback(isServersDoing: boolean): void;
}

const IAC = 255;
const DONT = 254;
const DO = 253;
const WONT = 252;
const WILL = 251;
const SB = 250;
const SE = 240;
const CR = 13;
const LF = 10;

const BINARY = 0;
const ECHO = 1;
const SUPPRESS_GO_AHEAD = 3;
const TERMINAL_TYPE = 24;
const WINDOW_SIZE = 31;
const NEW_ENVIRON = 39;

/** In a subnegotiation, "send" asks and "is" answers; a variable has marks before its name and its value. */
const IS = 0;
const SEND = 1;
const VAR = 0;
const VALUE = 1;

const TELNET_PORT = 23;
const CONNECT_LIMIT_MS = 30_000;
const LOGIN_PROMPT = /(?:login|user(?: ?name)?)\s*:\s*$/i;
const PASSWORD_PROMPT = /pass(?:word|code)\b[^\r\n]*:\s*$/i;
const PROMPT_CHARACTERS = 200;
const MAX_COMMAND_BYTES = 64 * 1024;

/** A Telnet connection. It ends in exactly one of `errorCallback` and `disconnectCallback`. */
export class TelnetClient {
  #options: TelnetOptions;
  #socket: Socket;
  /** Options that are enabled on this side, and on the server's. */
  #ours = new Set<number>();
  #theirs = new Set<number>();
  /** Options that this side requested first; the reply to those must not be answered again. */
  #asked = new Set<string>();
  /** The start of a command whose end has not come yet. */
  #rest: Buffer = Buffer.alloc(0);
  #lastText = "";
  #username: string;
  #password: string;

  constructor(options: TelnetOptions) {
    this.#options = options;
    this.#username = options.username;
    this.#password = options.password;
    const { host, port, addressType, logger } = options;
    logger.user(`Starting a new connection to: "${host}" port "${port}"`);
    const lookup = lookupIn(addressType);
    this.#socket = connect({ host, port, lookup, noDelay: true, keepAlive: true }).pause();

    const limit = setTimeout(() => this.#socket.destroy(new Error("Connection timed out")), CONNECT_LIMIT_MS);
    let failure: Error | undefined;
    this.#socket.on("connect", async () => {
      clearTimeout(limit);
      // A server marks the place up to which it has dropped output, and sends the mark as urgent data.
      await readUrgentDataInLine(this.#socket).catch(({ message }: Error) => logger.warning(message));
      if (this.#socket.destroyed) return;
      this.#socket.resume();
      logger.user(`Connection to "${host}" established`);
      if (port === TELNET_PORT) this.#negotiateFirst();
      options.connectCallback();
    });
    this.#socket.on("data", (bytes) => this.#receive(bytes));
    this.#socket.on("error", (error) => {
      failure = error;
    });
    let isServersDoing = false;
    this.#socket.on("end", () => {
      isServersDoing = true;
    });
    this.#socket.on("close", () => {
      clearTimeout(limit);
      if (failure) options.errorCallback(toSshError(failure));
      else options.disconnectCallback(isServersDoing);
    });
  }

  /** Sends what the user types. From then on no prompt is answered automatically. */
  send(bytes: Uint8Array): void {
    this.#stopLogin();
    this.#write(bytes);
  }

  resize(columns: number, rows: number): void {
    this.#options.ptyOptions = { ...this.#options.ptyOptions, columns, rows };
    if (this.#ours.has(WINDOW_SIZE)) this.#sendWindowSize();
  }

  pause(): void {
    this.#socket.pause();
  }

  resume(): void {
    this.#socket.resume();
  }

  close(): void {
    this.#socket.destroy();
  }

  #write(bytes: Uint8Array): void {
    const isBinary = this.#ours.has(BINARY);
    // A server that echoes reads key by key and expects a bare return; others read lines.
    const afterReturn = this.#theirs.has(ECHO) ? 0 : LF;
    const sent: number[] = [];
    bytes.forEach((byte, index) => {
      sent.push(byte);
      if (byte === IAC) sent.push(IAC);
      if (byte === CR && !isBinary && bytes[index + 1] !== LF) sent.push(afterReturn);
    });
    this.#socket.write(Buffer.from(sent));
  }

  #receive(bytes: Buffer): void {
    const { text, rest } = this.#split(this.#rest.length > 0 ? Buffer.concat([this.#rest, bytes]) : bytes);
    this.#rest = rest.length > MAX_COMMAND_BYTES ? Buffer.alloc(0) : rest;
    if (text.length === 0) return;
    this.#options.dataCallback(text);
    this.#answerPrompt(text);
  }

  /** Carries out the commands in what the server has sent and gives the text between them. */
  #split(bytes: Buffer): { text: Buffer; rest: Buffer } {
    const texts: Buffer[] = [];
    let start = 0;
    while (start < bytes.length) {
      const command = bytes.indexOf(IAC, start);
      texts.push(bytes.subarray(start, command < 0 ? undefined : command));
      if (command < 0) break;
      const end = endOfCommand(bytes, command);
      if (end < 0) return { text: Buffer.concat(texts), rest: bytes.subarray(command) };
      if (bytes[command + 1] === IAC) texts.push(Buffer.of(IAC));
      else this.#obey(bytes.subarray(command + 1, end));
      start = end;
    }
    return { text: texts.length === 1 ? texts[0]! : Buffer.concat(texts), rest: Buffer.alloc(0) };
  }

  #obey(command: Buffer): void {
    const [verb, option = -1] = command;
    switch (verb) {
      case DO:
        this.#agree(this.#ours, this.#canDo(option), option, WILL, WONT);
        if (option === WINDOW_SIZE) this.#sendWindowSize();
        break;
      case DONT:
        if (this.#ours.delete(option)) this.#sendCommand(WONT, option);
        break;
      case WILL:
        this.#agree(this.#theirs, [BINARY, ECHO, SUPPRESS_GO_AHEAD].includes(option), option, DO, DONT);
        break;
      case WONT:
        if (this.#theirs.delete(option)) this.#sendCommand(DONT, option);
        break;
      case SB:
        if (command[2] === SEND) this.#answerQuestion(option);
    }
  }

  #canDo(option: number): boolean {
    if (option === NEW_ENVIRON) return this.#options.username !== "";
    return [BINARY, SUPPRESS_GO_AHEAD, TERMINAL_TYPE, WINDOW_SIZE].includes(option);
  }

  #agree(inForce: Set<number>, isWanted: boolean, option: number, yes: number, no: number): void {
    if (inForce.has(option)) return;
    if (isWanted) inForce.add(option);
    if (!this.#asked.delete(`${yes} ${option}`)) this.#sendCommand(isWanted ? yes : no, option);
  }

  /** Only for Telnet's own port: the service at another one might take a Telnet command for text. */
  #negotiateFirst(): void {
    for (const option of [TERMINAL_TYPE, WINDOW_SIZE, NEW_ENVIRON]) {
      if (this.#canDo(option)) this.#ask(WILL, option);
    }
    this.#ask(DO, SUPPRESS_GO_AHEAD);
  }

  #ask(verb: number, option: number): void {
    this.#asked.add(`${verb} ${option}`);
    this.#sendCommand(verb, option);
  }

  #answerQuestion(option: number): void {
    const { ptyOptions, username } = this.#options;
    if (option === TERMINAL_TYPE) {
      this.#sendSubnegotiation(option, [IS, ...Buffer.from(ptyOptions.term.toUpperCase())]);
    }
    if (option === NEW_ENVIRON && username) {
      this.#sendSubnegotiation(option, [IS, VAR, ...Buffer.from("USER"), VALUE, ...Buffer.from(username)]);
    }
  }

  #sendWindowSize(): void {
    const { columns, rows } = this.#options.ptyOptions;
    this.#sendSubnegotiation(WINDOW_SIZE, [columns >> 8, columns & 255, rows >> 8, rows & 255]);
  }

  #sendCommand(verb: number, option: number): void {
    this.#socket.write(Buffer.of(IAC, verb, option));
  }

  #sendSubnegotiation(option: number, bytes: number[]): void {
    const escaped = bytes.flatMap((byte) => (byte === IAC ? [IAC, IAC] : byte));
    this.#socket.write(Buffer.of(IAC, SB, option, ...escaped, IAC, SE));
  }

  /** Logs in with the stored name and password: each answers the first prompt for it. */
  #answerPrompt(text: Buffer): void {
    if (!this.#username && !this.#password) return;
    this.#lastText = (this.#lastText + text.toString("latin1")).slice(-PROMPT_CHARACTERS);
    if (this.#password && PASSWORD_PROMPT.test(this.#lastText)) {
      const password = this.#password;
      this.#stopLogin();
      this.#write(Buffer.from(`${password}\r`));
    } else if (this.#username && LOGIN_PROMPT.test(this.#lastText)) {
      const username = this.#username;
      this.#username = "";
      this.#lastText = "";
      this.#write(Buffer.from(`${username}\r`));
    }
  }

  #stopLogin(): void {
    this.#username = "";
    this.#password = "";
    this.#lastText = "";
  }
}

/** Where the command that begins at `start` ends; -1 when more of it is to come. */
function endOfCommand(bytes: Buffer, start: number): number {
  const verb = bytes[start + 1];
  if (verb === undefined) return -1;
  if (verb === SB) {
    const end = bytes.indexOf(Buffer.of(IAC, SE), start + 2);
    return end < 0 ? -1 : end + 2;
  }
  const end = start + (verb >= WILL && verb <= DONT ? 3 : 2);
  return end <= bytes.length ? end : -1;
}
