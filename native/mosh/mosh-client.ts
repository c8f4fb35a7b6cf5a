import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { UTF8_LOCALE } from "#shared/node/utf8-locale.ts";
import { PseudoTerminal } from "../pseudo-terminal/pseudo-terminal.ts";

interface MoshOptions {
  /** The server's numeric address. */
  host: string;
  port: number;
  key: string;
  term: string;
  width: number;
  height: number;
  cwd: string;
  onReceive(bytes: Buffer): void;
}

/** Ending a session needs the server's acknowledgement, or the server would wait for its client for ever. */
const GOODBYE_MS = 5000;

export function isMoshInstalled(): boolean {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, "mosh-client")));
}

/** A Mosh session: the system's own client on a pseudo-terminal. */
export class MoshClient extends PseudoTerminal {
  constructor({ host, port, key, term, width, height, cwd, onReceive }: MoshOptions) {
    const env = {
      ...process.env,
      MOSH_KEY: key,
      // Keeps the last screen readable after the session has ended.
      MOSH_NO_TERM_INIT: "1",
      // The client refuses to run without a UTF-8 locale.
      LC_ALL: UTF8_LOCALE,
    };
    const options = { name: term, columns: width, rows: height, cwd, env, killAfterMs: GOODBYE_MS };
    super({ file: "mosh-client", args: [host, String(port)], ...options }, onReceive);
  }
}
