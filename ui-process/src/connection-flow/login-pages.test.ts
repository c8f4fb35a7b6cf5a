import assert from "node:assert/strict";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import ssh2 from "ssh2";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import {
  answer,
  connectionFlow,
  openHosts,
  saveRecord,
  storedRecord,
  untilKeysCount,
} from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey, makeTestUser, startSshd } from "#testing/sshd.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

const REFUSAL = "The server hasn't accepted the answer";

const untilNoTabs = (page: Page) =>
  page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);

test("the pages of a login say what is wrong, and take the keys that one expects", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const flow = connectionFlow(page);
  const open = (port: number, name = ownUserName) => program.startAgain([`ssh://${name}@127.0.0.1:${port}`]);
  t.afterEach(async () => {
    await page.evaluate(() => document.querySelector<HTMLElement>('button[aria-label="close-tab"]')?.click());
    await untilNoTabs(page);
  });

  await t.test("a server that shares no algorithm is explained, and Enter starts over", async (t) => {
    const cases: [config: string, sentence: string][] = [
      ["Ciphers 3des-cbc", "no encryption algorithm (cipher) in common. The server offers: 3des-cbc"],
      [
        "KexAlgorithms diffie-hellman-group1-sha1",
        "no key exchange method in common. The server offers: diffie-hellman-group1-sha1",
      ],
    ];
    for (const [config, sentence] of cases) {
      const sshd = await startSshd(t, [config]);
      const attempts = () => sshd.log.filter((line) => line.startsWith("Connection from")).length;
      await open(sshd.port);
      await flow.getByText(sentence).waitFor();
      await untilKeysCount(page);
      await page.keyboard.press("Enter");
      await sshd.logs(() => attempts() === 2);
      await flow.getByText(sentence).waitFor();
      await page.keyboard.press("Escape");
      await untilNoTabs(page);
    }
  });

  await t.test(
    "Enter opens the file chooser on the page without keys, but leaves a running attempt alone",
    async (t) => {
      const sshd = await startSshd(t, ["AuthenticationMethods publickey"]);
      await open(sshd.port);
      await answer(page, /can not be established/);
      await answer(page, "You have no keys to select");
      await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();

      await flow.getByRole("button", { name: "Show logs" }).click();
      await flow.getByRole("button", { name: "Start over" }).waitFor();
      await flow.focus();
      await page.keyboard.press("Enter");
      await flow.getByRole("button", { name: "Hide logs" }).click();
      await flow.getByText("You have no keys to select").waitFor();
      assert.equal(sshd.log.filter((line) => line.startsWith("Connection from")).length, 1);
    },
  );

  await t.test(
    "a passphrase is not stored by a button that says only Continue; the line has keepalive",
    async (t) => {
      const { file, privateKey } = makeSshKey(t, "ed25519", "-N", "secret");
      const sshd = await startSshd(t, ["AuthenticationMethods publickey", `AuthorizedKeysFile ${file}.pub`]);
      const key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", {
        entity: new SshKey({ label: "locked key", private_key: privateKey }),
      });
      await open(sshd.port);
      await answer(page, /can not be established/);
      await flow.getByRole("option", { name: "locked key" }).click();
      await page.keyboard.press("Enter");
      await flow.getByLabel("Passphrase:").fill("secret");

      const minutesLeft = keepaliveMinutes(sshd.port) ?? Number.NaN;
      const systemTime = Number(readFileSync("/proc/sys/net/ipv4/tcp_keepalive_time", "utf8"));
      assert.ok(
        Math.abs(minutesLeft - systemTime / 60) < 5,
        `The next probe comes in ${minutesLeft} minutes`,
      );

      await flow.getByRole("button", { name: "Continue", exact: true }).click();
      await sshd.logs((line) => line.startsWith("Accepted publickey"));
      assert.ok(!(await savedPassphrase(page, key)));
    },
  );

  await t.test("a passphrase that the server asks for is not taken for that of the key", async (t) => {
    const { port, answers } = await startAskingServer(t, ["Passphrase of the vault:"]);
    const { privateKey } = makeSshKey(t, "ed25519", "-N", "own secret");
    const ssh_key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", {
      entity: new SshKey({ label: "own key", private_key: privateKey, passphrase: "own secret" }),
    });
    await openHosts(page, await saveHostAt(page, "vault", port, { username: ownUserName, ssh_key }));
    await answer(page, /can not be established/);
    await answer(page, "Passphrase of the vault:", "other secret");
    await flow.getByLabel("Code:").waitFor();
    assert.deepEqual(answers, ["other secret"]);
    assert.equal(await savedPassphrase(page, ssh_key), "own secret");
  });

  await t.test("what was entered for a serial line is there to be corrected after a failure", async () => {
    await page.evaluate(
      (payload) => storeForUi.store.dispatch({ type: "OPEN_SERIAL_CONNECTION", payload } as never),
      { windowId: 3, source: "Test" },
    );
    const [port, rate] = [flow.getByLabel("Serial Port"), flow.getByLabel("Baud rate")];
    await port.fill("/dev/no-such-port");
    await rate.fill("1152");
    // The list of rates is still open, and must not catch the click.
    await page.getByText("115200").waitFor();
    await flow.getByRole("button", { name: "Connect" }).click();
    const startOver = flow.getByRole("button", { name: "Start over" });
    await startOver.waitFor();
    assert.equal(await flow.getByRole("button", { name: "Edit host" }).count(), 0);
    await startOver.click();
    assert.deepEqual([await port.inputValue(), await rate.inputValue()], ["/dev/no-such-port", "1152"]);
  });

  await t.test("a refused answer is told", needsRoot("to make a user"), async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, [
      "UsePAM yes",
      "KbdInteractiveAuthentication yes",
      "AuthenticationMethods keyboard-interactive",
    ]);
    await open(sshd.port, user.name);
    await answer(page, /can not be established/);
    await flow.getByLabel("Password:").waitFor();
    assert.equal(await flow.getByText(REFUSAL).count(), 0);
    await answer(page, "Password", "wrong");
    await answer(page, REFUSAL, user.password);
    await untilConnected(page);
  });

  await t.test("Tab goes to the next answer, and a further question is no refusal", async (t) => {
    const longPrompt = `${"Read this first. ".repeat(10)}See https://example.com/ and answer:`;
    const { port, answers } = await startAskingServer(t, ["First:", "Second:", longPrompt]);
    await open(port);
    await answer(page, /can not be established/);
    await flow.getByLabel("First:").and(page.locator(":focus")).waitFor();
    for (const [text, key] of Object.entries({ one: "Tab", two: "Tab", three: "Enter" })) {
      await page.keyboard.type(text);
      await page.keyboard.press(key);
    }
    await flow.getByLabel("Code:").waitFor();
    assert.deepEqual(answers, ["one", "two", "three"]);
    assert.equal(await flow.getByText(REFUSAL).count(), 0);
  });
});

/** The key's passphrase once everything that has been saved so far is stored. */
async function savedPassphrase(page: Page, key: SshKeyFields): Promise<string> {
  // Records are saved in order.
  const later = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", {
    entity: new SshKey({ label: "later" }),
  });
  await storedRecord(page, "sshKeys", later);
  return (await storedRecord(page, "sshKeys", key)).passphrase;
}

/** How long the connection to the port has until its next keepalive probe, in minutes. */
function keepaliveMinutes(port: number): number | undefined {
  const remote = `0100007F:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  const sockets = readFileSync("/proc/net/tcp", "utf8")
    .split("\n")
    .map((line) => line.trim().split(/\s+/));
  const [kind, hundredths] = sockets
    .find(([, , peer, state]) => peer === remote && state === "01")![5]!
    .split(":");
  return kind === "02" ? Number.parseInt(hundredths!, 16) / 6000 : undefined;
}

/** OpenSSH asks one question at a time. This server asks these at once, and then a further one. */
async function startAskingServer(t: TestContext, questions: string[]) {
  const answers: string[] = [];
  const prompts = questions.map((prompt) => ({ prompt, echo: false }));
  const server = new ssh2.Server({ hostKeys: [makeSshKey(t, "ecdsa").privateKey] }, (client) => {
    client
      .on("error", () => {})
      .on("authentication", (attempt) => {
        if (attempt.method !== "keyboard-interactive") return attempt.reject(["keyboard-interactive"]);
        attempt.prompt(prompts, (given) => {
          answers.push(...given);
          attempt.prompt([{ prompt: "Code:", echo: true }], () => {});
        });
      });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => void server.close());
  return { port: (server.address() as AddressInfo).port, answers };
}
