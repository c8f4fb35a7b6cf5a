import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { TestContext } from "node:test";
import { temporaryFolder } from "./temporary-folder.ts";

export interface SessionBus {
  /** What a process needs in its environment to reach this bus and nothing of the user's own session. */
  environment: Record<string, string>;
  /** Starts a real keyring on the bus, whose default collection is open. */
  startKeyring(): Promise<Keyring>;
}

export interface Keyring {
  stop(): Promise<void>;
}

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
    const child = spawn(command, args, { env: { PATH: process.env.PATH, ...environment } });
    test.after(() => child.kill("SIGKILL"));
    return child;
  };
  const bus = run("dbus-daemon", [
    "--session",
    "--nofork",
    "--nopidfile",
    "--print-address",
    "--address",
    address,
  ]);
  await once(createInterface(bus.stdout), "line");
  return {
    environment,
    async startKeyring() {
      mkdirSync(join(home, "keyrings"), { recursive: true });
      const daemon = run("gnome-keyring-daemon", ["--foreground", "--components=secrets", "--unlock"]);
      daemon.stdin.end("password of the keyring");
      await once(createInterface(daemon.stdout), "line");
      return { stop: () => stop(daemon) };
    },
  };
}

async function stop(child: ChildProcess): Promise<void> {
  child.kill("SIGKILL");
  await once(child, "exit");
}
