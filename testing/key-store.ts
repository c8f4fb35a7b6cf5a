import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { TestContext } from "node:test";
import { endWithTests } from "./end-with-tests.ts";
import { temporaryFolder } from "./temporary-folder.ts";

export interface SessionBus {
  /** What a process needs in its environment to reach this bus and nothing of the user's own session. */
  environment: Record<string, string>;
  /** Starts a real keyring on the bus, whose default collection is open. */
  startKeyring(): Promise<Keyring>;
}

interface Keyring {
  /** Locks the default collection; there is no prompt that could ask for its password. */
  lock(): void;
  stop(): Promise<void>;
}

/** Unlike the usual one, this bus starts no service by itself. */
const busConfig = (
  address: string,
) => `<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
    "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
  <busconfig>
    <type>session</type>
    <listen>${address}</listen>
    <policy context="default">
      <allow send_destination="*" eavesdrop="true"/>
      <allow eavesdrop="true"/>
      <allow own="*"/>
    </policy>
  </busconfig>`;

const KEY_STORE_NAME = "org.freedesktop.secrets";

/** A session bus of the test's own, without a key store at first. */
export async function startSessionBus(test: Pick<TestContext, "after">): Promise<SessionBus> {
  const home = temporaryFolder(test);
  const address = `unix:path=${join(home, "bus")}`;
  const environment = {
    HOME: home,
    XDG_RUNTIME_DIR: home,
    XDG_DATA_HOME: home,
    DBUS_SESSION_BUS_ADDRESS: address,
  };
  const run = (command: string, args: string[]) => {
    const child = endWithTests(spawn(command, args, { env: { PATH: process.env.PATH, ...environment } }));
    test.after(() => child.kill("SIGKILL"));
    return child;
  };
  const config = join(home, "bus.conf");
  writeFileSync(config, busConfig(address));
  const bus = run("dbus-daemon", ["--nofork", "--nopidfile", "--print-address", "--config-file", config]);
  await once(createInterface(bus.stdout), "line");
  const lock = () => {
    const call = ["--session", "--print-reply", `--dest=${KEY_STORE_NAME}`, "/org/freedesktop/secrets"];
    const collection = "array:objpath:/org/freedesktop/secrets/collection/login";
    execFileSync("dbus-send", [...call, "org.freedesktop.Secret.Service.Lock", collection], {
      env: { PATH: process.env.PATH, ...environment },
    });
  };
  return {
    environment,
    async startKeyring() {
      mkdirSync(join(home, "keyrings"), { recursive: true });
      const arrival = `type='signal',member='NameOwnerChanged',arg0='${KEY_STORE_NAME}'`;
      const monitor = run("dbus-monitor", ["--session", arrival]);
      const signals = createInterface(monitor.stdout);
      await once(signals, "line");
      const daemon = run("gnome-keyring-daemon", ["--foreground", "--components=secrets", "--unlock"]);
      daemon.stdin.end("password of the keyring");
      for await (const line of signals) if (line.includes(`"${KEY_STORE_NAME}"`)) break;
      await stop(monitor);
      return { lock, stop: () => stop(daemon) };
    },
  };
}

async function stop(child: ChildProcess): Promise<void> {
  child.kill("SIGKILL");
  await once(child, "exit");
}
