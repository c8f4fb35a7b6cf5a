import type { Socket } from "node:net";
import { type IPty, spawn } from "@lydell/node-pty";

interface PseudoTerminalOptions {
  file: string;
  args: string[];
  /** Name of the terminal type, for `TERM`. */
  name?: string;
  columns: number;
  rows: number;
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** Whether the terminal's line editing takes input as UTF-8, so that Backspace removes whole characters. */
  isUtf8?: boolean;
  /** How long the program may take to end after it was told to. */
  killAfterMs?: number;
}

const KILL_AFTER_MS = 1000;
/** How long output may still come after the program has ended: its children may hold the terminal open. */
const LAST_OUTPUT_MS = 200;

/** A program that runs on a pseudo-terminal of its own. */
export class PseudoTerminal {
  /** The exit status, once the program has ended and all its output was handed out. */
  readonly exited: Promise<number>;
  #terminal: IPty;
  /** The pseudo-terminal's master socket, which the library does not expose. */
  #socket: Socket | undefined;
  #hasExited = false;
  #isKilled = false;
  #isPaused = false;
  #killAfterMs: number;

  constructor(
    {
      file,
      args,
      columns,
      rows,
      isUtf8 = true,
      killAfterMs = KILL_AFTER_MS,
      ...options
    }: PseudoTerminalOptions,
    onOutput: (bytes: Buffer) => void,
  ) {
    this.#killAfterMs = killAfterMs;
    // The library switches IUTF8 on only together with decoding the output as UTF-8.
    this.#terminal = spawn(file, args, { ...options, cols: columns, rows, encoding: isUtf8 ? "utf8" : null });
    this.#socket = (this.#terminal as unknown as { _socket?: Socket })._socket;
    // Latin-1 keeps every byte as it is. The Windows console gives text, not bytes.
    const encoding = process.platform === "win32" ? "utf8" : "latin1";
    this.#socket?.setEncoding(encoding);
    this.#terminal.onData((text) => onOutput(Buffer.from(text, encoding)));
    this.exited = new Promise((resolve) => {
      this.#terminal.onExit(({ exitCode }) => {
        this.#hasExited = true;
        resolve(exitCode);
      });
    });
    this.#keepLastOutput();
  }

  write(data: string | Uint8Array): void {
    if (!this.#hasExited) this.#terminal.write(data as string);
  }

  resize(columns: number, rows: number): void {
    const isOpen = !this.#hasExited && !this.#socket?.destroyed;
    if (isOpen && columns > 0 && rows > 0) this.#terminal.resize(columns, rows);
  }

  pause(): void {
    if (this.#isKilled) return;
    this.#isPaused = true;
    this.#terminal.pause();
  }

  resume(): void {
    this.#isPaused = false;
    this.#terminal.resume();
  }

  kill(): void {
    if (this.#hasExited || this.#isKilled) return;
    this.#isKilled = true;
    // The exit is only noticed while reading.
    this.resume();
    this.#terminal.kill();
    const force = setTimeout(() => {
      this.#terminal.kill("SIGKILL");
      // A program of another user, such as macOS's login, cannot be signalled but notices when its terminal closes.
      this.#socket?.destroy();
    }, this.#killAfterMs);
    void this.exited.then(() => clearTimeout(force));
  }

  /**
   * The library closes the terminal shortly after the program has ended, read or not. A reader that has paused
   * would lose the end of the output.
   */
  #keepLastOutput(): void {
    const socket = this.#socket;
    if (!socket) return;
    const destroy = socket.destroy.bind(socket);
    socket.destroy = (error) => {
      if (!this.#isPaused) return destroy(error);
      setTimeout(() => socket.destroy(error), LAST_OUTPUT_MS);
      return socket;
    };
  }
}
