import type { Socket } from "node:net";
import { isIP } from "node:net";
import { readExactly } from "./read-exactly.ts";
import { SshError } from "./ssh-error.ts";

export interface Proxy {
  host: string;
  port: string;
  type: "http" | "socks5";
  username: string;
  password: string;
  /**
   * Waits until the login may be sent. Returns what to call with the proxy's verdict, or without one if that will never be
   * known; undefined if the same login has just been refused.
   */
  tryLogin?(): Promise<((isAccepted?: boolean) => void) | undefined>;
}

/** Asks the proxy at the other end of the socket to connect to the given host. */
export async function passProxy(socket: Socket, proxy: Proxy, host: string, port: number): Promise<void> {
  const pass = proxy.type === "http" ? passHttpProxy : passSocksProxy;
  if (!proxy.tryLogin || !(proxy.username || proxy.password)) return pass(socket, proxy, host, port);
  const judge = await proxy.tryLogin();
  if (!judge) throw loginRefused("The proxy has just refused the same login");
  try {
    await pass(socket, proxy, host, port);
    judge(true);
  } catch (error) {
    judge(error instanceof SshError && error.isLoginRefused ? false : undefined);
    throw error;
  }
}

async function passHttpProxy(socket: Socket, { username, password }: Proxy, host: string, port: number) {
  const target = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`;
  const lines = [`CONNECT ${target} HTTP/1.1`, `Host: ${target}`];
  if (username || password) {
    lines.push(`Proxy-Authorization: Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`);
  }
  socket.write(`${lines.join("\r\n")}\r\n\r\n`);
  const answer = await readExactly(socket, (beginning) => {
    const end = beginning.indexOf("\r\n\r\n");
    return end < 0 ? undefined : end + 4;
  });
  const [status = ""] = answer.toString("latin1").split("\r\n");
  if (/^HTTP\/1\.\d 2\d\d\b/.test(status)) return;
  const message = `The proxy has refused the connection: ${status}`;
  throw / 407\b/.test(status) ? loginRefused(message) : new Error(message);
}

const NO_LOGIN = 0;
const LOGIN_WITH_PASSWORD = 2;

async function passSocksProxy(socket: Socket, { username, password }: Proxy, host: string, port: number) {
  const methods = username || password ? [NO_LOGIN, LOGIN_WITH_PASSWORD] : [NO_LOGIN];
  socket.write(Buffer.from([5, methods.length, ...methods]));
  const [, method] = await readExactly(socket, 2);
  if (method === LOGIN_WITH_PASSWORD) {
    socket.write(Buffer.concat([Buffer.from([1]), shortText(username), shortText(password)]));
    const [, status] = await readExactly(socket, 2);
    if (status !== 0) throw loginRefused("The proxy has refused the user name or the password");
  } else if (method !== NO_LOGIN) {
    throw loginRefused("The proxy asks for a login");
  }
  // Names are resolved by the proxy: it may know hosts that this machine does not.
  const portBytes = Buffer.from([port >> 8, port & 0xff]);
  socket.write(Buffer.concat([Buffer.from([5, 1, 0, 3]), shortText(host), portBytes]));
  const [, status] = await readExactly(socket, socksReplyLength);
  if (status !== 0) {
    throw new Error(`The proxy has refused the connection: ${socksFailures[status!] ?? "general failure"}`);
  }
}

/** A proxy's accounts are often those of a whole company, which are locked after a few wrong passwords. */
const loginRefused = (message: string) => Object.assign(new SshError(message, 1), { isLoginRefused: true });

function socksReplyLength(beginning: Buffer): number | undefined {
  if (beginning.length < 5) return undefined;
  const addressLength = { 1: 4, 4: 16 }[beginning[3]!] ?? 1 + beginning[4]!;
  return 4 + addressLength + 2;
}

const socksFailures: Record<number, string> = {
  2: "not allowed",
  3: "network unreachable",
  4: "host unreachable",
  5: "connection refused",
  6: "timed out",
};

function shortText(text: string): Buffer {
  const bytes = Buffer.from(text);
  if (bytes.length > 255) throw new Error("The proxy takes no text of more than 255 bytes");
  return Buffer.concat([Buffer.from([bytes.length]), bytes]);
}
