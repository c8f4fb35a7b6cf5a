/*
 * Starts the whole program with a script preloaded into its processes, kills the background
 * process repeatedly and checks what each new start reports about the device key and the
 * remembered token. startBackground launches the program and waits for the first report; kill ends
 * the process named in the latest report and waits for that of its replacement, so both share one
 * count of the reports read so far. The tests hold these reports against the settings file, the
 * other files on disk, the boot data of a window and a keyring that can be locked, stopped and
 * restarted.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { keytar } from "#native/keytar/keytar.ts";
import { credentialNames } from "#shared/device-settings/secret-settings.ts";
import { startSessionBus } from "#testing/key-store.ts";
import { type Program, startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { type DeviceKeysReport, REPORT_MARK, TOKEN } from "./device-keys.preload.ts";

/**
 * Node also takes this flag from NODE_OPTIONS, so child processes that inherit the environment
 * load the script too. It acts only where the script path ends with start-background.ts.
 */
const preload = `--import=${new URL("device-keys.preload.ts", import.meta.url)}`;

interface BackgroundProcess {
  program: Program;
  /** What the last start of the background process has found. */
  report: DeviceKeysReport;
  /** Kills the background process and returns the report of its replacement. */
  kill(): Promise<DeviceKeysReport>;
}

/** Unless `env` names a session bus there is none, and so no key store. */
async function startBackground(
  t: TestContext,
  userDataPath: string,
  env: Record<string, string> = {},
): Promise<BackgroundProcess> {
  const program = await startProgram(t, { userDataPath, env: { NODE_OPTIONS: preload, ...env } });
  // Counts the reports handed out so far and so is the index of the next one: after the first
  // report, index 1 stays undefined until the replacement process prints its line.
  let read = 0;
  const nextReport = async (): Promise<DeviceKeysReport> => {
    while (true) {
      // The piece after the last newline is empty or a line that has only partly arrived, and
      // JSON.parse would throw on half a report.
      const lines = program.output().split("\n").slice(0, -1);
      const line = lines.filter((text) => text.startsWith(REPORT_MARK))[read];
      if (line) {
        read++;
        return JSON.parse(line.slice(REPORT_MARK.length));
      }
      await once(program.process.stdout!, "data");
    }
  };
  const background: BackgroundProcess = {
    program,
    report: await nextReport(),
    async kill() {
      // SIGKILL cannot be caught, so the process gets no chance to save anything on its way out.
      // The report has to be replaced afterwards, or a second kill would aim at a dead pid.
      process.kill(background.report.pid, "SIGKILL");
      background.report = await nextReport();
      return background.report;
    },
  };
  return background;
}

const readSettings = (folder: string): Record<string, string> =>
  JSON.parse(readFileSync(join(folder, "device-settings.json"), "utf8"));

function filesWith(folder: string, text: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => readFileSync(path).includes(text));
}

/** The boot data that the main process gives to a window's page. */
async function readBootData(program: Program): Promise<string> {
  const page = await program.window(3);
  let received = "";
  // The listener is attached before the reload, so that it sees the frames of the page's new
  // connection from the first one on.
  page.on("websocket", (socket) =>
    socket.on("framereceived", ({ payload }) => {
      // latin1 turns each byte into one character, so ASCII secrets stay searchable even inside
      // binary frames.
      received += payload.toString("latin1");
    }),
  );
  await page.reload();
  await page.waitForSelector("#root > *");
  return received;
}

test("remembered credentials survive a killed background process, and others never reach the disk", async (t) => {
  const folder = temporaryFolder(t);
  const remembering = await startBackground(t, folder);
  assert.deepEqual([remembering.report.foundToken, remembering.report.token], [null, TOKEN]);
  // The preload script waits for the settings to be saved before it reports, so the token is
  // already on disk when the kill comes.
  const { status, key, foundToken } = await remembering.kill();
  assert.deepEqual([status, foundToken], ["found", TOKEN]);

  const settings = readSettings(folder);
  const bootData = await readBootData(remembering.program);
  // Without this check, the search for secrets below would also pass on an empty capture.
  assert.ok(bootData.includes("local_key_vault"), "the page has got the device settings");
  for (const secret of [key!, settings.apiKey!, "hmacKey"]) assert.ok(!bootData.includes(secret));
  await remembering.program.quit();
  assert.deepEqual(filesWith(folder, TOKEN), []);

  const otherFolder = temporaryFolder(t);
  // With this variable the preload script deletes the persisted credentials right after setting
  // the token, which leaves the token in memory only.
  const forgetting = await startBackground(t, otherFolder, { FORGET_PASSWORD: "1" });
  assert.equal(forgetting.report.token, TOKEN, "kept in memory");
  const left = Object.keys(readSettings(otherFolder));
  assert.deepEqual(
    left.filter((name) => credentialNames.some((credential) => credential === name)),
    [],
  );
  assert.equal((await forgetting.kill()).foundToken, null);
});

test("the device key is stored in a real keyring, and an unresponsive keyring is not mistaken for a lost key", async (t) => {
  const bus = await startSessionBus(t);
  let keyring = await bus.startKeyring();
  const folder = temporaryFolder(t);
  const first = await startBackground(t, folder, bus.environment);
  const { key } = first.report;
  assert.equal(first.report.status, "created");
  const keySettings = () => {
    const { local_key_vault, localKey } = readSettings(folder);
    return [local_key_vault, localKey];
  };
  // The settings hold JSON text, hence the inner quotes. The undefined second entry shows that the
  // key itself is not in the file.
  assert.deepEqual(keySettings(), ['"keychain"', undefined]);

  assert.deepEqual((await first.kill()).key, key);
  // A locked and a stopped keyring give two statuses of their own. Neither is "missing", the one
  // status that lets the preload script wait for a new key.
  keyring.lock();
  assert.equal((await first.kill()).status, "unreachable");
  await keyring.stop();
  assert.equal((await first.kill()).status, "storeless");
  assert.deepEqual(keySettings(), ['"keychain"', undefined]);
  keyring = await bus.startKeyring();
  assert.equal((await first.kill()).key, key);

  // A fresh folder on the same bus finds the existing key, since the key belongs to the keyring
  // and not to the folder.
  const second = await startBackground(t, temporaryFolder(t), bus.environment);
  assert.deepEqual([second.report.status, second.report.key], ["found", key]);
  await second.program.quit();

  // The deletion runs in the test's own process, which needs the address of the bus in its own
  // environment.
  process.env.DBUS_SESSION_BUS_ADDRESS = bus.environment.DBUS_SESSION_BUS_ADDRESS;
  assert.ok(await keytar.deletePassword("vellmar", "localKey"));
  // The marker in the settings still names the keychain, so the preload script reports the loss
  // instead of waiting for a new key.
  assert.equal((await first.kill()).status, "missing");
});

test("a key that was put into the device settings is still found there once a keyring runs", async (t) => {
  const folder = temporaryFolder(t);
  const before = await startBackground(t, folder);
  // No session bus was given, so the key went into the settings file as JSON.
  assert.equal(readSettings(folder).localKey, JSON.stringify(before.report.key));
  await before.program.quit();

  const bus = await startSessionBus(t);
  await bus.startKeyring();
  const after = await startBackground(t, folder, bus.environment);
  assert.deepEqual([after.report.status, after.report.key], ["found", before.report.key]);
});
