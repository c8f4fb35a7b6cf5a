/*
 * Sets up one account with Keyloom in a test cloud and takes three measurements with it, each
 * returning its own figure first and the reference second, as judge expects them. Generation runs
 * in this process against ssh-keygen as a child, logins go through a service host to a local sshd,
 * and the answers come from a separately started device that logs in to the same account. The
 * setup has to finish first, since the logins read the account's state and the device uses its
 * login.
 */
import { execFile } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { buildPerHostKeyloomContexts } from "#shared/connecting/keyloom-contexts.ts";
import { Host } from "#shared/records/host.ts";
import { keyloomConnectionDataSelector } from "#shared/state/keyloom.ts";
import { curlProfile, noEnclave, runKeyloom, setUpKeyloom, wizard } from "#testing/keyloom.ts";
import { keyloomScreen, press } from "#testing/keyloom-screens.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell } from "#testing/test-shell.ts";
import { settled, startDevice } from "../background-process/src/account/test-program.ts";
import { startTestCloud } from "../background-process/src/api/test-cloud.ts";
import { generateCAKey, generateDevicePasskeys } from "../background-process/src/keyloom/generate-keys.ts";

// Compares making a device's passkeys with ssh-keygen, the background's answers meanwhile with its answers when idle,
// and a login with a passkey with one with a keychain key: node bench/keyloom.ts

import { bench, cleanUp, median } from "./support/bench-host.ts";
import { compare, judge, timeOf } from "./support/judge.ts";

const GENERATIONS = 20;
const ANSWER_ROUNDS = 5;
const LOGINS = 41;

const service = await startTestCloud(bench);
const ada = runKeyloom(bench, await Teammate.signUp(bench, service, "ada"));
await setUpKeyloom(ada, "ada");

judge("making and certifying three passkeys", await measureGeneration(), 1);
judge("a login with a passkey", await measureLogins(), 1.1);
judge("an answer of the background meanwhile", await measureAnswers(), 3);

/** Means, because the search for RSA's primes takes very different times. */
async function measureGeneration(): Promise<[number, number]> {
  // Runs ssh-keygen without blocking, and rejects when it exits with an error, so a failed call
  // can't pass as a fast one.
  const keygen = (...args: string[]) => promisify(execFile)("ssh-keygen", ["-q", ...args]);
  const folder = temporaryFolder(bench);
  const { ca_private_key } = await generateCAKey();
  const caFile = join(folder, "ca");
  // ssh-keygen refuses a private key that other users can read, hence the mode. Both sides certify
  // with this same CA key.
  writeFileSync(caFile, ca_private_key, { mode: 0o600 });
  let [ours, theirs] = [0, 0];
  for (let round = 0; round < GENERATIONS; round++) {
    ours += await timeOf(() => generateDevicePasskeys(noEnclave, ca_private_key, "ada"));
    theirs += await timeOf(async () => {
      // One round starts six processes, a generation and a signature for each of the three types.
      // The size for ed25519 has no effect, because that type has a fixed length.
      for (const [type, bits] of Object.entries({ ed25519: "256", ecdsa: "256", rsa: "3072" })) {
        // The round is part of the name, as in "rsa-7", because ssh-keygen asks before it
        // overwrites an existing file and would wait for an answer.
        const file = join(folder, `${type}-${round}`);
        await keygen("-t", type, "-b", bits, "-N", "", "-f", file);
        await keygen("-s", caFile, "-I", "ada", "-n", "ada", `${file}.pub`);
      }
    });
  }
  return [ours / GENERATIONS, theirs / GENERATIONS];
}

async function measureLogins(): Promise<[number, number]> {
  const key = makeSshKey(bench, "ed25519");
  const authorized = join(temporaryFolder(bench), "authorized");
  // One server accepts both identities, so the two logins differ only in the key. Nothing is put
  // between the profile and the public key, so the profile has to end with a line break of its
  // own.
  writeFileSync(authorized, `${await curlProfile(service, "ada")}${key.publicKey}\n`);
  const { port } = await startSshd(bench, [`AuthorizedKeysFile ${authorized}`]);
  const { client } = await (await startServiceHost(bench)).connect();
  // Returns the login as a function, so that compare decides when it runs. Building the contexts
  // lies inside it and counts for both identities.
  const logInWith = (identity: object) => async () => {
    const host = new Host(testHost(port, { identity }));
    const perHostKeyloomContexts = buildPerHostKeyloomContexts(
      [host],
      keyloomConnectionDataSelector(ada.state),
    );
    const shell = await openShell(
      client,
      testConnection(bench, host, {}, { perHostKeyloomContexts }).connection,
    );
    // Ends the remote shell, so that the sessions of earlier rounds don't stay open beside the
    // later ones.
    shell.sendData("exit\r");
  };
  return compare(
    logInWith({ keyloom_mode: "default" }),
    logInWith({ ssh_key: { private_key: key.privateKey } }),
    {
      roundCount: LOGINS,
    },
  );
}

/** Asks from a window of the real program. The last second of a generation is only a pause, and does not count. */
async function measureAnswers(): Promise<[number, number]> {
  const device = await startDevice(bench, service);
  await settled(device);
  await device.ask("LOGIN", ada.login);
  // The new device has to get through these two screens before its passkeys are generated again
  // and again below.
  await press(keyloomScreen(device.page, "Passkeys generation"), "Continue");
  await press(keyloomScreen(device.page, "This device has been added to your Keyloom"), "Done");
  const timeAnswer = () => timeOf(() => device.ask("SECURITY_TOKEN_CACHE_STATUS"));

  const [busy, idle]: [number[], number[]] = [[], []];
  for (let round = 0; round < ANSWER_ROUNDS; round++) {
    let end: number | undefined;
    // Deliberately not awaited: the loop below keeps asking while the generation runs, and stops
    // once this callback has set the end.
    void device.ask("GENERATE_KEYLOOM_PASSKEYS", wizard).then(() => {
      end = performance.now();
    });
    const answers: { at: number; ms: number }[] = [];
    // The questions go out one at a time. The field "at" is evaluated before the wait, so it holds
    // the moment of asking, not that of the answer.
    while (end === undefined) answers.push({ at: performance.now(), ms: await timeAnswer() });
    // With an end at 5,000 ms, only answers asked for before 4,000 ms count. A generation shorter
    // than a second would add none.
    busy.push(...answers.filter(({ at }) => at < end! - 1000).map(({ ms }) => ms));
    // Idle answers are taken right after each generation, 100 in all over five rounds, so both
    // lists cover the same stretch of time.
    for (let count = 0; count < 20; count++) idle.push(await timeAnswer());
  }
  return [median(busy), median(idle)];
}

await cleanUp();
process.exit();
