import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import type { TestContext } from "node:test";
import ssh2 from "ssh2";
import { makeSshKey } from "./sshd.ts";

interface DeviceHabits {
  /** How the device names its software. */
  ident?: string;
  /** What it tells everybody who begins to log in. */
  banner?: string;
  /** By default it lets everybody in. */
  onLogin?(attempt: ssh2.AuthContext, line: DeviceLine): void;
  /** What the device asks in the terminal before it shows its prompt. */
  questions?: string[];
  onShell?(line: DeviceLine): void;
  /** A line was entered, at the prompt or as an answer. */
  onCommand?(command: string, line: DeviceLine): void;
}

/** One connection to the device, which can end it in its own ways. */
export interface DeviceLine {
  client: ssh2.Connection;
  socket: Socket;
}

export interface SshDevice {
  port: number;
  /** Its public host key. */
  hostKey: string;
  /** How often somebody has logged in. */
  logins: number;
}

/** Starts a network device: an SSH server that has a prompt, no shell, and runs no commands beside it. */
export async function startSshDevice(test: TestContext, habits: DeviceHabits = {}): Promise<SshDevice> {
  const {
    ident,
    banner,
    onLogin = (attempt) => attempt.accept(),
    questions = [],
    onShell,
    onCommand,
  } = habits;
  const { privateKey, publicKey: hostKey } = makeSshKey(test, "ecdsa");
  const device = { port: 0, hostKey, logins: 0 };
  const server = createServer((socket) => {
    const ssh = new ssh2.Server({ hostKeys: [privateKey], ident, banner }, (client) => {
      const line = { client, socket };
      client
        .on("error", () => {})
        .on("authentication", (attempt) => onLogin(attempt, line))
        .on("ready", () => void device.logins++)
        .on("session", (accept) => {
          const session = accept();
          session.on("pty", (accept) => accept?.()).on("window-change", (accept) => accept?.());
          session.on("exec", (_accept, reject) => reject());
          session.on("shell", (accept) => {
            const shell = accept();
            const open = [...questions];
            const ask = () => shell.write(open.shift() ?? "Router>");
            ask();
            onShell?.(line);
            let typed = "";
            shell.on("data", (data: Buffer) => {
              typed += data;
              shell.write(data.toString().replaceAll("\r", "\r\n"));
              const commands = typed.split("\r");
              typed = commands.pop()!;
              for (const command of commands) {
                ask();
                onCommand?.(command, line);
              }
            });
          });
        });
    });
    ssh.injectSocket(socket);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  test.after(() => void server.close());
  device.port = (server.address() as AddressInfo).port;
  return device;
}
