import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { AuthContext } from "ssh2";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { startSshDevice } from "#testing/ssh-device.ts";
import { makeSshKey, makeTestUser, type Sshd, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell } from "#testing/test-shell.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

test(
  "opens a shell with every kind of secret; a refusal rules out a reconnect",
  needsRoot("to make a user"),
  async (t) => {
    const folder = temporaryFolder(t);
    // The server reads it with the rights of the user who logs in.
    chmodSync(folder, 0o755);
    const file = (name: string, ...lines: string[]) => {
      writeFileSync(join(folder, name), `${lines.join("\n")}\n`);
      return join(folder, name);
    };
    const user = makeTestUser(t);
    const authority = makeSshKey(t, "ed25519");
    const certify = (key: string, ...options: string[]) => {
      const args = ["-q", "-s", authority.file, "-I", "someone", "-n", user.name, ...options, `${key}.pub`];
      execFileSync("ssh-keygen", args);
      return { certificates: [{ certificate: readFileSync(`${key}-cert.pub`, "utf8") }] };
    };
    const certified = makeSshKey(t, "rsa");
    const expired = makeSshKey(t, "ecdsa");
    const securityKey = makeSoftwareSecurityKey();
    const ed25519 = makeSshKey(t, "ed25519");
    const rsa = makeSshKey(t, "rsa", "-m", "PEM");
    const locked = makeSshKey(t, "ecdsa", "-b", "384", "-N", "secret", "-a", "2");
    const stranger = makeSshKey(t, "ed25519");
    const keys = [ed25519, rsa, locked, expired, securityKey].map(({ publicKey }) => publicKey);
    const common = [
      "UsePAM yes",
      // Every wrong password takes seconds.
      "MaxAuthTries 2",
      "MaxStartups 100",
      `TrustedUserCAKeys ${authority.file}.pub`,
      `AuthorizedKeysFile ${file("authorized", ...keys)}`,
    ];
    const ports = {
      any: (await startSshd(t, common)).port,
      questions: (
        await startSshd(t, [...common, "PasswordAuthentication no", "KbdInteractiveAuthentication yes"])
      ).port,
      keys: (await startSshd(t, [...common, "AuthenticationMethods publickey"])).port,
      both: (
        await startSshd(t, [
          ...common,
          "KbdInteractiveAuthentication yes",
          "AuthenticationMethods publickey,keyboard-interactive",
        ])
      ).port,
    };
    const { password } = user;
    const key = (private_key: string, more: object = {}) => ({ ssh_key: { private_key, ...more } });

    type Case = [
      label: string,
      server: keyof typeof ports,
      identity: Init<IdentityFields>,
      outcome: "shell" | "refused",
      answers?: Partial<ConnectionDelegate>,
    ];
    const cases: Case[] = [
      ["a stored password", "any", { password }, "shell"],
      [
        "a typed password",
        "any",
        {},
        "shell",
        { requestAuthMethod: (_methods, answer) => answer({ method: "password", password }) },
      ],
      ["a stored password for a question", "questions", { password }, "shell"],
      [
        "a typed answer to a question",
        "questions",
        {},
        "shell",
        {
          requestKeyboardInteractive: (_name, _text, _isKey, prompts, answer) =>
            answer(prompts.map(() => ({ text: password }))),
        },
      ],
      [
        "a key in place of an answer",
        "questions",
        {},
        "shell",
        {
          requestKeyboardInteractive: (_name, _text, isKeyPossible, _prompts, answer) =>
            isKeyPossible && answer([{ key: { item: key(ed25519.privateKey).ssh_key } } as never]),
        },
      ],
      ["an Ed25519 key", "keys", key(ed25519.privateKey), "shell"],
      ["an RSA key in PEM", "keys", key(rsa.privateKey), "shell"],
      [
        "an encrypted key with its passphrase",
        "keys",
        key(locked.privateKey, { passphrase: "secret" }),
        "shell",
      ],
      [
        "a passphrase that is typed",
        "keys",
        key(locked.privateKey),
        "shell",
        { requestPassphrase: (answer) => answer("secret") },
      ],
      ["a certificate", "keys", key(certified.privateKey, certify(certified.file)), "shell"],
      [
        "the key of an expired certificate",
        "keys",
        key(expired.privateKey, certify(expired.file, "-V", "-2d:-1d")),
        "shell",
      ],
      ["a security key", "keys", key(securityKey.privateKey), "shell"],
      [
        "a key that is chosen",
        "keys",
        {},
        "shell",
        { requestChooseKey: (answer) => answer({ item: key(ed25519.privateKey).ssh_key } as never) },
      ],
      ["a key and then a password", "both", { password, ...key(ed25519.privateKey) }, "shell"],
      ["a password beside a broken key", "any", { password, ...key("broken") }, "shell"],

      [
        "a wrong password",
        "any",
        { password: "wrong" },
        "refused",
        { requestAuthMethod: (_methods, answer) => answer({ method: "password", password: "wrong" }) },
      ],
      [
        "wrong answers",
        "questions",
        { password: "wrong" },
        "refused",
        {
          requestKeyboardInteractive: (_name, _text, _isKey, _prompts, answer) => answer([{ text: "wrong" }]),
        },
      ],
      [
        "a key that the server does not know",
        "keys",
        key(stranger.privateKey),
        "refused",
        { requestChooseKey: (answer) => answer(null) },
      ],
      ["no key at all", "keys", {}, "refused", { requestChooseKey: (answer) => answer(null) }],
    ];

    const provider = makeSshProvider(t, {
      securityKeys: { fido2Sign: async (request) => securityKey.sign(request), removeSign: async () => {} },
    });
    await Promise.all(
      cases.map(async ([label, server, identity, outcome, answers]) => {
        const host = testHost(ports[server], {
          agent_forwarding: true,
          identity: { username: user.name, ...identity },
        });
        const { connection, log, ends, failures } = testConnection(t, host, answers);
        const shell = await openShell(provider, connection).catch(() => undefined);
        assert.equal(shell ? "shell" : "refused", outcome, `${label}: ${ends} ${log.join("\n")}`);
        if (shell) {
          shell.sendData("exit 3\r");
          await shell.done;
          assert.deepEqual([shell.exitStatus, shell.finished], [3, 1], label);
          assert.deepEqual(ends, ["disconnected"], label);
        } else {
          assert.equal(ends.length, 1, label);
          assert.match(ends[0]!, /^error: /, label);
          assert.equal(failures[0]!.isLoginRefused, true, `${label}: ${log.join("\n")}`);
        }
      }),
    );
  },
);

test("a login that would only be refused again is told from one that was cut, however it ends", async (t) => {
  const provider = makeSshProvider(t);
  const stranger = { ssh_key: { private_key: makeSshKey(t, "ed25519").privateKey } };
  const saved = { password: "saved" };
  type Method = "publickey" | "password" | "keyboard-interactive";
  type End = "hangs up" | "hangs up late" | "is reset" | "disconnects";
  type Moment = Method | "question" | "next password";
  const cases: [identity: Init<IdentityFields>, end: End, moment: Moment, isRefused: boolean][] = [
    [saved, "hangs up", "next password", true],
    [saved, "is reset", "next password", true],
    [saved, "hangs up", "question", true],
    [saved, "is reset", "question", true],
    [stranger, "hangs up", "question", true],
    [stranger, "is reset", "question", false],
    [{}, "hangs up", "question", false],
    // The server says "Too many authentication failures" in place of its verdict.
    [saved, "disconnects", "password", true],
    // A server that is starting up may do this.
    [saved, "hangs up", "password", false],
    [{ ...stranger, ...saved }, "hangs up", "password", false],
    [{ ...stranger, ...saved }, "is reset", "password", false],
    [stranger, "is reset", "publickey", false],
    [stranger, "is reset", "keyboard-interactive", false],
    // The server has waited for a confirmation as long as it lets anybody log in.
    [saved, "hangs up late", "password", true],
    [{}, "hangs up late", "keyboard-interactive", true],
  ];
  for (const [identity, end, moment, isRefused] of cases) {
    let finish = () => {};
    let isNext = false;
    const { port } = await startSshDevice(t, {
      onLogin(attempt, { client, socket }) {
        finish = () => {
          if (end === "is reset") return void socket.resetAndDestroy();
          const now = performance.now();
          if (end === "hangs up late") t.mock.method(performance, "now", () => now + 20_000);
          const protocol = (client as unknown as { _protocol: { disconnect(reason: number): void } })
            ._protocol;
          if (end === "disconnects") protocol.disconnect(2);
          socket.end();
        };
        if (attempt.method === moment || isNext) finish();
        else attempt.reject(["publickey", moment === "keyboard-interactive" ? moment : "password"]);
      },
    });
    // The refusals of one case must not spare the next one its password.
    const host = testHost(port, { identity: { username: `user of ${port}`, ...identity } });
    const { connection, failures } = testConnection(t, host, {
      requestAuthMethod(_methods, answer) {
        isNext = moment === "next password";
        if (isNext) answer({ method: "password", password: "typed" });
        else finish();
      },
    });
    await assert.rejects(openShell(provider, connection));
    const label = `${Object.keys(identity).join(" and ")}: the server ${end} at the ${moment}`;
    assert.deepEqual([failures.length, failures[0]?.isLoginRefused], [1, isRefused], label);
    t.mock.restoreAll();
  }
});

test("a saved password that a server refuses is sent there once, and to one other server", async (t) => {
  const provider = makeSshProvider(t);
  let refusals = 0;
  const startServer = async (method: "password" | "keyboard-interactive", isRight: boolean) => {
    const judge = async (attempt: AuthContext, password: string) => {
      // As long as a server takes to refuse one.
      await delay(200);
      if (password === "new" || isRight) return attempt.accept();
      refusals++;
      attempt.reject([method]);
    };
    const { port } = await startSshDevice(t, {
      onLogin(attempt) {
        if (attempt.method !== method) attempt.reject([method]);
        else if (attempt.method === "password") void judge(attempt, attempt.password);
        else if (attempt.method === "keyboard-interactive")
          attempt.prompt("Password:", ([password]) => void judge(attempt, password!));
      },
    });
    return port;
  };
  const askedAgain = /^The server hasn't accepted the password of “ada \d”\.$/;
  const spared = /^The password of “ada \d” has just been refused\.$/;
  const cases: {
    method: Parameters<typeof startServer>[0];
    /** How many terminals log in at each server. */
    right?: number[];
    wrong: number[];
    refusals: number;
  }[] = [
    { method: "password", wrong: [1, 1, 1, 1, 1, 1, 1, 1], refusals: 2 },
    { method: "keyboard-interactive", wrong: [1, 1, 1, 1, 1, 1, 1, 1], refusals: 2 },
    // A server with a password of its own keeps nobody from the others, nor do those open the way to it.
    { method: "password", right: [1, 1, 2], wrong: [4], refusals: 1 },
  ];
  for (const [index, { method, right = [], wrong, refusals: expected }] of cases.entries()) {
    refusals = 0;
    const reasons: (string | undefined)[] = [];
    const identity = { username: `ada ${index}`, password: "old" };
    const ports = [];
    for (const [server, terminals] of [...right, ...wrong].entries()) {
      const port = await startServer(method, server < right.length);
      ports.push(...Array<number>(terminals).fill(port));
    }
    const logins = ports.map((port) => {
      const { connection } = testConnection(t, testHost(port, { identity }), {
        requestAuthMethod(_methods, answer, reason) {
          reasons.push(reason);
          answer({ method: "password", password: "new" });
        },
        requestKeyboardInteractive(_name, _instruction, _canUseKey, _prompts, answer, _cancel, reason) {
          reasons.push(reason);
          answer([{ text: "new" }]);
        },
      });
      return provider.login(connection);
    });
    for (const login of await Promise.all(logins)) login.release();
    const questions = wrong.reduce((sum, terminals) => sum + terminals);
    assert.deepEqual([refusals, reasons.length], [expected, questions]);
    assert.equal(reasons.filter((reason) => askedAgain.test(reason!)).length, expected);
    assert.equal(reasons.filter((reason) => spared.test(reason!)).length, questions - expected);
  }
});

test("each question says what the server has refused before it", needsRoot("to make a user"), async (t) => {
  const user = makeTestUser(t);
  const stranger = { ssh_key: { private_key: makeSshKey(t, "ed25519").privateKey } };
  const any = await startSshd(t, ["UsePAM yes"]);
  const questions = await startSshd(t, [
    "UsePAM yes",
    "PasswordAuthentication no",
    "KbdInteractiveAuthentication yes",
  ]);
  const [key, password, answer, both] = ["key", "password", "answer", "key and the password"].map(
    (refused) => `The server hasn't accepted the ${refused} of “${user.name}”.`,
  );
  const broken = { ssh_key: { private_key: "broken" } };
  const cases: [server: Sshd, identity: Init<IdentityFields>, refusals: unknown[]][] = [
    [any, {}, [undefined, password]],
    [any, broken, ["The key can not be used: This is no private key."]],
    [any, stranger, [key, password]],
    [any, { password: "old", ...stranger }, [both]],
    [questions, {}, [undefined, answer]],
    [questions, { password: "old" }, [password, answer]],
    [questions, stranger, [key, answer]],
  ];
  const provider = makeSshProvider(t);
  await Promise.all(
    cases.map(async ([server, identity, expected]) => {
      const refusals: unknown[] = [];
      const verdicts: string[] = [];
      const nextPassword = (refusal: string | undefined) => {
        refusals.push(refusal);
        return refusals.length < expected.length ? "wrong" : user.password;
      };
      const host = testHost(server.port, { identity: { username: user.name, ...identity } });
      const { connection, log } = testConnection(t, host, {
        requestAuthMethod: (_methods, answer, refusal) =>
          answer({ method: "password", password: nextPassword(refusal) }),
        requestKeyboardInteractive: (_name, _text, _isKey, _prompts, answer, _cancel, refusal) =>
          answer([{ text: nextPassword(refusal) }]),
        onAnswersJudged: (verdict) => verdicts.push(verdict),
      });
      const shell = await openShell(provider, connection).catch(() => assert.fail(log.join("\n")));
      shell.close();
      assert.deepEqual(refusals, expected);
      // Nothing is said of what was stored.
      assert.deepEqual(verdicts, [...expected.slice(1).map(() => "refused"), "accepted", "logged in"]);
    }),
  );
});

test("a login for which the server has no room at the moment is tried again", async (t) => {
  const { sshd, host } = await startTestHost(t, ["MaxStartups 1"]);
  const provider = makeSshProvider(t);
  const other = connect(sshd.port, "127.0.0.1");
  t.after(() => other.destroy());
  await once(other, "data");
  const { connection } = testConnection(t, host);
  const result = provider.exec(connection, "echo in");
  await sshd.logs((line) => /MaxStartups/i.test(line));
  other.destroy();
  assert.equal((await result).data, "in\n");
});

test("a newer server that says so in other words is called again, too", async (t) => {
  const { sshd, host } = await startTestHost(t);
  let calls = 0;
  const server = createServer((socket) => {
    socket.on("error", () => {});
    if (calls++ === 0) socket.end("Not allowed at this time\r\n");
    else socket.pipe(connect(sshd.port, "127.0.0.1")).pipe(socket);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const { connection, log } = testConnection(t, { ...host, ssh_config: { ...host.ssh_config, port } });
  assert.equal((await makeSshProvider(t).exec(connection, "echo in")).data, "in\n");
  assert.match(log.join("\n"), /The server says: Not allowed at this time\n/);
});

test("a port of another service is called only once", async (t) => {
  let calls = 0;
  const mailServer = createServer((socket) => {
    calls++;
    socket.on("error", () => {}).end("220 mail ready\r\n");
  }).listen(0, "127.0.0.1");
  await once(mailServer, "listening");
  t.after(() => mailServer.close());
  const { port } = mailServer.address() as AddressInfo;
  await assert.rejects(openShell(makeSshProvider(t), testConnection(t, testHost(port)).connection));
  assert.equal(calls, 1);
});
