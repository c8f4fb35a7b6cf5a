import type { Connection } from "./connection.ts";

/**
 * Runs sessions for a `Connection`. Questions and reports go through the connection's delegate. The promises of
 * `shell`, `portForwarding` and `fs` resolve when the session is completely over: its end is reported, its log is
 * on disk, and its delegate will not be called again. They also resolve for a failed or cancelled session, and only
 * reject when the provider itself is at fault.
 */
export interface ServiceProvider {
  /** Runs one command. A cancelled attempt rejects with `ConnectionAborted`, a failed one with `ConnectionError`. */
  exec(connection: Connection, command: string): Promise<ExecResult>;
  shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void>;
  portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void>;
  fs(connection: Connection, callbacks: FileSystemCallbacks): Promise<void>;
  closeAllServices(): void;
}

/** A provider whose sessions can be recorded. Output is buffered until one of these methods decides. */
export interface RecordingProvider {
  keepSessionLog(connection: Connection): void;
  /** Ends a recording; an erased one leaves nothing of its log. */
  discardSessionLog(connection: Connection, options: { isErased: boolean }): Promise<void>;
}

export interface ExecResult {
  exitCode: number;
  /** Standard output; after a failure, standard error follows it. */
  data: string;
}

export interface PtyOptions {
  rows: number;
  columns: number;
  /** Name of the terminal type, such as "xterm-256color". */
  term: string;
  /** What the shell's own reports begin with. Only the set-up of shell integration may use it. */
  reportSecret: string;
}

export interface ShellCallbacks {
  onReady(shell: Shell, information: ShellInformation): void;
  onShellIntegrationStatus(status: ShellIntegrationStatus): void;
  /** Returning a promise pauses the provider's source until the promise settles. */
  onOutput(text: string): void | Promise<void>;
  onExit(status: number): void;
  onFinished(): void;
}

/** An open shell. Whatever is sent after its end is dropped. */
export interface Shell {
  getType(): Promise<ShellType | null>;
  sendData(text: string): void;
  sendBinary(bytes: Uint8Array): void;
  sendSize(columns: number, rows: number): void;
  close(): void;
  /** Installs shell integration in a running shell; the outcome is reported as a status. */
  setupShellIntegration(): Promise<boolean>;
}

export interface ShellType {
  /** Name of the program without its path, such as "bash". */
  name: string;
  /** False for consoles of network devices, which have no `echo`. */
  echoSupported: boolean;
}

/** What is known about the server; for SSH, `softwareVersion` is its whole identification line. */
export type ShellInformation =
  { status: "unknown" } | { status: "received"; softwareVersion: string; protocolVersion: string };

export type ShellIntegrationStatus =
  | { type: "skipped" }
  | { type: "started" }
  | { type: "succeeded" }
  | { type: "failed"; reason: ShellIntegrationFailure };

export type ShellIntegrationFailure =
  | "unsupported shell"
  | "response timeout"
  | "output stream broken"
  | "output stream completed"
  | "data timeout";

export interface PortForwarding {
  type: "local" | "remote" | "dynamic";
  /** The port to listen on; 0 lets the system choose. */
  port: number;
  /** Where to listen; empty means the loopback address. */
  bindAddress?: string | null;
  /** Where to connect to; unused by dynamic forwarding. */
  host?: string | null;
  hostPort?: number | null;
  /**
   * The forwarding leads through a jump host to another one. No keepalive may end it, since the sessions there wait for a
   * dead line to come back.
   */
  isWay?: boolean;
}

export interface PortForwardingCallbacks {
  onStarted(forwarding: PortForwardingHandle): void;
  onStopped(): void;
  /** A client has used a local forward, but its target was unreachable. Only called in the provider's process. */
  onUnreachable?(reason: string): void;
  /** A client has used a local or dynamic forward, but the server does not allow connections to that target. */
  onForbidden?(target: string): void;
}

export interface PortForwardingHandle {
  getBindAddress(): string;
  getBindPort(): number;
  close(): void;
}

export interface FileSystemCallbacks<Files extends FileSystem = FileSystem> {
  onReady(files: Files): void;
  onFinished(): void;
}

/** An open SFTP channel. The files module of its service host works on it, by its id. */
export interface FileSystem {
  readonly id: string;
  end(): void;
}

/** A login that stays open as long as it has a holder. */
export interface SshLogin {
  /** The numeric address that the connection has reached. */
  readonly address: string;
  exec(command: string): Promise<ExecResult>;
  /** The last holder's release closes the connection. */
  release(): void;
}

/** What a Mosh session needs of SSH: a login to start its server with, kept while the session runs. */
export interface SshLoginProvider {
  login(connection: Connection): Promise<SshLogin>;
}
