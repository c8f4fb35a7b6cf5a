import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import type { SessionLogData } from "#shared/connecting/session-log-data.ts";
import { downloadSessionLog, syncHistory } from "#shared/state/history.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { endWithTests } from "#testing/end-with-tests.ts";
import { backgroundPid } from "#testing/forms.ts";
import { freePort } from "#testing/free-port.ts";
import { processEnd } from "#testing/process-end.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  appendRecording,
  entryOf,
  filesIn,
  logsFolderOf,
  megabytes,
  runLogWorkflows,
  switchAutocomplete,
  untilEntry,
  untilPrompt,
  untilUploaded,
} from "#testing/session-logs.ts";
import { openSecondWindow } from "#testing/settings.ts";
import { childrenOf } from "#testing/sshd.ts";
import { runOnce, untilEqual } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalSays } from "#testing/terminal-tabs.ts";
import { Mailbox } from "../../../cloud-service/mail/mailbox.ts";
import { startCloudService } from "../../../cloud-service/start-cloud-service.ts";
import { settled, startDevice } from "../account/test-program.ts";

const serviceScript = join(import.meta.dirname, "../../../cloud-service/main.ts");

async function readText(folder: string, { name, secretKey }: SessionLogData): Promise<string> {
  const pieces = readSessionLog({ path: join(folder, name), key: Buffer.from(secretKey, "base64") });
  return Buffer.concat(await Array.fromAsync(pieces)).toString("latin1");
}

test("logs arrive once and whole, whatever ends in the middle", async (t) => {
  const folder = temporaryFolder(t);
  const port = await freePort();
  const storeLine = await startTcpRelay(t, port);
  const publicAddress = `http://127.0.0.1:${storeLine.port}`;
  const serviceProcess = endWithTests(
    fork(serviceScript, ["--data", folder, "--port", String(port), "--address", publicAddress]),
  );
  t.after(() => serviceProcess.kill());
  await once(serviceProcess, "message");
  const service = {
    address: `http://127.0.0.1:${port}`,
    readMails: () => new Mailbox(join(folder, "mail")).read(),
  };
  const other = await Teammate.signUp(t, service, "ada");
  runLogWorkflows(t, other);

  let device = await startDevice(t, service);
  const { userDataPath } = device.program;
  const here = logsFolderOf(device.program);
  await settled(device);
  await device.ask("LOGIN", other.login);
  await switchAutocomplete(device.page, "DISABLED");
  const { sshd, saveHost } = await startServerWithKey(t, device.page);
  await trustServer(device.page, sshd);

  /** What another device downloads must be the file of this one. */
  async function assertArrived(label: string): Promise<void> {
    const { name } = (await untilUploaded(device.page, label)).session_log_data!;
    await other.ask(syncHistory, undefined);
    await other.ask(downloadSessionLog, entryOf(other, label)!.local_id!);
    const downloaded = readFileSync(other.store.historyService.sessionLogPath(name));
    assert.ok(downloaded.equals(readFileSync(join(here, name))));
  }

  await t.test("a window that closes in a flood, after the background process has been killed", async () => {
    const second = await openSecondWindow(device.program);
    await second.waitForFunction(() => storeForUi.store.getState().authorized);
    await second.keyboard.press("Control+L");
    await untilPrompt(second);
    await second.keyboard.type("seq 1 100000000\n");
    await untilTerminalSays(second, /\n\d{5}\n/);
    await untilEqual(() => filesIn(here).length, 1);
    const background = backgroundPid(device.program);
    process.kill(background, "SIGKILL");
    await processEnd(background);
    // Its successor takes a moment to sign in.
    await untilEqual(
      () =>
        device.ask("SYNC_HISTORY").then(
          () => true,
          () => false,
        ),
      true,
    );
    await second.close();
    await assertArrived("Local Terminal");
    await device.page.bringToFront();
  });

  await t.test("a page that reloads goes on in a log of its own", async () => {
    const { page } = device;
    await openHosts(page, await saveHost("reloaded"));
    await untilPrompt(page);
    await runOnce(page, "echo before$((1 + 1))");
    const { name } = (await untilEntry(page, "reloaded")).session_log_data!;
    await untilEqual(() => filesIn(here).includes(name), true);
    await page.reload();
    await device.program.window(3);
    await assertArrived("reloaded");
    await untilPrompt(page);
    await runOnce(page, "echo after$((1 + 1))");
    const [before, after] = [
      await untilUploaded(page, "reloaded"),
      await untilEntry(page, "reloaded", "WRITING"),
    ];
    assert.match(await readText(here, before.session_log_data!), /before2/);
    await untilEqual(async () => /after2/.test(await readText(here, after.session_log_data!)), true);
  });

  await t.test(
    "the program in a session, the service between two parts, and the completion's answer",
    async () => {
      const { session_log_data } = await untilEntry(device.page, "reloaded", "WRITING");
      const { process: program } = device.program;
      const children = childrenOf(program.pid!);
      program.kill("SIGKILL");
      await Promise.all(children.map(processEnd));
      // Four parts, of which the last only sets out when another has arrived.
      await appendRecording(here, session_log_data!, megabytes(30));
      const storedBefore = filesIn(join(folder, "logs")).length;

      const inLastPart = storeLine.holdAfter(25 * 1024 * 1024);
      device = await startDevice(t, service, { userDataPath });
      await inLastPart;
      serviceProcess.kill("SIGKILL");
      await once(serviceProcess, "exit");
      storeLine.cut();
      await untilEntry(device.page, "reloaded", "UPLOAD_FAILED");

      const restarted = await startCloudService({ folder, port, publicAddress });
      t.after(() => restarted.close());
      restarted.answerNext("completeLogUpload", "lost");
      await untilEqual(async () => {
        await device.ask("SYNC_HISTORY").catch(() => {});
        const statuses = await device.page.evaluate(() =>
          storeForUi.store.getState().entities.histories.map(({ log_status }) => log_status),
        );
        return statuses.map((status) => status === "UPLOAD_COMPLETE" || status === "LOG_SYNCHRONIZED");
      }, [true, true, true]);
      assert.equal(restarted.countWaiting("completeLogUpload"), 0);

      await other.ask(syncHistory, undefined);
      const { histories, logSet } = other.state.entities;
      assert.deepEqual([histories.length, logSet.length], [3, 3]);
      const { name } = session_log_data!;
      await other.ask(
        downloadSessionLog,
        histories.find((each) => each.session_log_data?.name === name)!.local_id!,
      );
      const downloaded = readFileSync(other.store.historyService.sessionLogPath(name));
      assert.ok(downloaded.equals(readFileSync(join(here, name))));
      await untilEqual(() => filesIn(join(folder, "logs")).length, storedBefore + 4);
    },
  );
});
