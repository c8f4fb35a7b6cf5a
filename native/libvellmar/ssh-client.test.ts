import assert from "node:assert/strict";
import dns from "node:dns";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { type AddressInfo, createServer, isIP } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { pullCable } from "#testing/pull-cable.ts";
import { startSshDevice } from "#testing/ssh-device.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { SshClient, type SshClientOptions } from "./ssh-client.ts";
import type { SshError } from "./ssh-error.ts";

type Answer = (error: null, addresses: dns.LookupAddress[]) => void;

const defaults: SshClientOptions = {
  host: "127.0.0.1",
  port: 0,
  username: "nobody",
  password: "",
  addressType: "IPv4",
  keys: [],
  keepaliveInterval: 0,
  environmentVariables: {},
  knownhosts: [],
  knownhostAlias: "",
  excludedKeyExchanges: [],
  logger: new ConnectionLogger(),
  knownhostsCallback: async () => true,
  authInteractiveCallback: async () => undefined,
  keyboardInteractiveCallback: async () => [],
  savedPasswordCallback: async () => true,
  authKeyStateCallback() {},
  verdictCallback() {},
  unusableKeyCallback() {},
  authSignCallback: async () => new Uint8Array(),
  sessionInfoCallback() {},
  userAwaitedCallback() {},
  connectCallback() {},
  disconnectCallback() {},
  errorCallback() {},
};

/** Resolves to the outcome of the login. */
function connect(t: TestContext, port: number, options: Partial<SshClientOptions>): Promise<string> {
  return new Promise((resolve) => {
    const client = SshClient.connect({
      ...defaults,
      port,
      connectCallback: () => resolve("connected"),
      disconnectCallback: () => resolve("disconnected"),
      errorCallback: ({ message }) => resolve(message),
      ...options,
    });
    t.after(() => client.close());
  });
}

test("times out on a silent server, but never while waiting for the user", async (t) => {
  const silent = createServer((socket) => socket.on("error", () => {})).listen(0, "127.0.0.1");
  await once(silent, "listening");
  t.after(() => silent.close());
  const { port } = silent.address() as AddressInfo;
  assert.equal(await connect(t, port, { silenceLimit: 200 }), "The server does not answer");

  const sshd = await startSshd(t);
  // Time enough for the server itself, however busy the machine is.
  const silenceLimit = 3000;
  const knownhostsCallback = async () => {
    await delay(silenceLimit + 500);
    return true;
  };
  assert.equal(
    await connect(t, sshd.port, { silenceLimit, knownhostsCallback }),
    "The server has refused the login",
  );
});

test("waits longer for a user who confirms the login elsewhere, and asks for that only once", async (t) => {
  const silenceLimit = 1000;
  const { port } = await startSshDevice(t, {
    banner: "Authorized use only",
    onLogin(attempt, { socket }) {
      if (attempt.method === "none") attempt.reject(["publickey", "password", "keyboard-interactive"]);
      // The server's silence may have come from the line.
      if (attempt.username === "cut off" && attempt.method !== "none") {
        setTimeout(() => socket.resetAndDestroy(), 3 * silenceLimit);
      }
      if (attempt.method !== "keyboard-interactive") return;
      attempt.prompt([], "Sign in", "Open https://login.example", () =>
        setTimeout(
          () => ["away", "cut off"].includes(attempt.username) || attempt.accept(),
          2 * silenceLimit,
        ),
      );
    },
  });
  const notices: boolean[] = [];
  const userAwaitedCallback = (hasNotes: boolean) => void notices.push(hasNotes);
  const gate = await startSshDevice(t, {
    banner: "Open https://login.example",
    onLogin: (attempt) => void setTimeout(() => attempt.accept(), 2 * silenceLimit),
  });
  const mute = await startSshDevice(t, { onLogin() {} });
  // Nothing else happens while a key is made, so nobody may be logging in yet.
  const keys = [{ ...makeSshKey(t, "ed25519"), passphrase: "" }];
  const confirmed = connect(t, gate.port, { silenceLimit });
  const authInteractiveCallback = async () => ({ method: "keyboard-interactive" }) as const;
  const attempts = [
    { username: "away", authInteractiveCallback },
    // Most servers do not say that they wait for their user.
    { password: "right" },
    // Nobody has to confirm a key.
    { keys },
    { port: mute.port },
    { username: "cut off", password: "right" },
    // The server has asked for the confirmation, and would ask again.
    { username: "cut off", authInteractiveCallback },
  ].map(
    (login) =>
      new Promise<SshError>((errorCallback) =>
        connect(t, port, { silenceLimit, ...login, errorCallback, userAwaitedCallback }),
      ),
  );
  const log: string[] = [];
  const logger = new ConnectionLogger((line) => log.push(line));
  assert.equal(await connect(t, port, { silenceLimit, logger, authInteractiveCallback }), "connected");
  assert.equal(await confirmed, "connected");
  assert.match(log.join("\n"), /Sign in\n.*Open https:\/\/login\.example\n/);
  const ends = (await Promise.all(attempts)).map(({ message, isLoginRefused }) => [message, isLoginRefused]);
  const silence = "The server does not answer";
  const lost = "The connection was lost";
  assert.deepEqual(ends, [
    [silence, true],
    [silence, true],
    [silence, false],
    [silence, false],
    [lost, false],
    [lost, true],
  ]);
  assert.deepEqual(notices.sort(), [false, false, true, true]);
});

test("gives up a line that dies between the login and its shell, but no shell that is silent", async (t) => {
  const silenceLimit = 1000;
  const { port } = await startSshDevice(t, {
    onLogin(attempt, { socket }) {
      attempt.accept();
      if (attempt.username === "traveller") pullCable(t, socket);
    },
  });
  const openShell = (username: string) =>
    new Promise<string>((resolve) => {
      const client = SshClient.connect({
        ...defaults,
        port,
        username,
        silenceLimit,
        connectCallback() {
          const shell = client.shell({
            ptyOptions: { rows: 24, columns: 80, term: "xterm", isUtf8: true },
            agentOptions: undefined,
            hasAskedForEnd: () => false,
            dataCallback() {},
            disconnectCallback() {},
            finalizeCallback() {},
          });
          shell.then(
            () => setTimeout(resolve, 7 * silenceLimit, "still open"),
            () => {},
          );
        },
        errorCallback: ({ message, isLoginRefused }) => resolve(`${message}, ${isLoginRefused}`),
      });
      t.after(() => client.close());
    });
  assert.deepEqual(await Promise.all([openShell("traveller"), openShell("ada")]), [
    "The server does not answer, false",
    "still open",
  ]);
});

test("tries every address of a name, and only those of the chosen kind", async (t) => {
  const sshd = await startSshd(t);
  const addresses = ["::1", "127.0.0.2", "127.0.0.1"];
  const families: unknown[] = [];
  t.mock.method(dns, "lookup", (_name: string, { family }: dns.LookupAllOptions, answer: Answer) => {
    families.push(family);
    const found = addresses.map((address) => ({ address, family: isIP(address) }));
    answer(
      null,
      found.filter((each) => !family || each.family === family),
    );
  });
  const outcomes = [];
  for (const addressType of ["AUTO", "IPv4", "IPv6"] as const)
    outcomes.push(await connect(t, sshd.port, { host: "web.example", addressType }));
  assert.deepEqual(outcomes, [
    "The server has refused the login",
    "The server has refused the login",
    "Connection refused",
  ]);
  assert.deepEqual(families, [undefined, 4, 6]);
});

test("shows only the beginning of a huge banner", async (t) => {
  const file = join(temporaryFolder(t), "banner");
  const sshd = await startSshd(t, [`Banner ${file}`]);
  const cases: [banner: string, shown: string[]][] = [
    ["ä short\r\nä one\n", ["ä short", "ä one"]],
    ["ä\n".repeat(10_000), Array(200).fill("ä")],
    [`ää-${"ä".repeat(16_400)}`, [`ää-${"ä".repeat(16_381)}`]],
  ];
  for (const [banner, shown] of cases) {
    writeFileSync(file, banner);
    const lines: string[] = [];
    await connect(t, sshd.port, { logger: new ConnectionLogger((line) => lines.push(line)) });
    assert.deepEqual(
      lines.flatMap((line) => /ä.*/.exec(line) ?? []),
      shown,
    );
  }
});
