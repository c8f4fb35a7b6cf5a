// Compares the time to the first prompt of a tab with that of the SSH engine alone, on the same server. Then
// measures the memory that closed tabs leave behind: node bench/tabs.ts
import type { Page } from "playwright-core";
import { Host, type HostFields } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { openHosts, saveRecord } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { openShell } from "#testing/test-shell.ts";
import { bench, cleanUp, median } from "./connections/bench-host.ts";

const ROUNDS = 9;
const FEW_TABS = 10;
const MANY_TABS = 50;
/** The most that a tab may take, as a multiple of the engine's time. */
const TIME_LIMIT = 2;
/** The most that the window may hold after many tabs, as a multiple of what it holds after a few. */
const MEMORY_LIMIT = 1.1;
const prompt = /[#$] $/;

const key = makeSshKey(bench, "ed25519");
const sshd = await startSshd(bench, [
  `AuthorizedKeysFile ${key.file}.pub`,
  "PrintMotd no",
  "MaxStartups 100",
]);

async function timeEngine(): Promise<number[]> {
  const { client } = await (await startServiceHost(bench)).connect();
  const identity = { username: ownUserName, ssh_key: { private_key: key.privateKey } };
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const { connection } = testConnection(bench, testHost(sshd.port, { identity }));
    const startedAt = performance.now();
    const shell = await openShell(client, connection);
    await shell.waitFor(prompt);
    times.push(performance.now() - startedAt);
    shell.close();
    await shell.done;
  }
  return times;
}

async function storeHost(page: Page): Promise<HostFields> {
  const ssh_key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", {
    entity: new SshKey({ label: "bench", private_key: key.privateKey }),
  });
  const known = new KnownHost({ hostnames: `[127.0.0.1]:${sshd.port}`, key: sshd.hostKey });
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "ADD_KNOWN_HOST", payload } as never),
    JSON.parse(JSON.stringify(known)),
  );
  await page.waitForFunction(() => storeForUi.store.getState().entities.knownHosts.length === 1);
  const identity = { username: ownUserName, is_visible: false, ssh_key };
  return saveRecord(page, "SAVE_HOST", {
    host: new Host({ address: "127.0.0.1", ssh_config: { port: sshd.port, identity } } as never),
  });
}

/** Resolves to the time at which the next terminal shows its prompt, with nothing covering it. */
const untilPromptIsSeen = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const look = () => {
          const shown = [...singletonsForUi.mediatorPool.values()].find(
            ({ isShellReady, terminalApi }) =>
              isShellReady && terminalApi.terminal.element?.checkVisibility(),
          );
          const buffer = shown?.terminalApi.terminal.buffer.active;
          const line = buffer
            ?.getLine(buffer.baseY + buffer.cursorY)
            ?.translateToString(true, 0, buffer.cursorX);
          const isCovered = document.querySelector("[aria-label=Connection]")?.checkVisibility();
          if (line && /[#$] $/.test(line) && !isCovered) resolve(performance.timeOrigin + performance.now());
          else requestAnimationFrame(look);
        };
        look();
      }),
  );

async function closeTabs(page: Page): Promise<void> {
  await page.evaluate(() => {
    for (const { id } of storeForUi.store.getState().terminals.tabs) {
      storeForUi.store.dispatch({ type: "CLOSE_TAB", payload: id } as never);
    }
  });
  await page.waitForFunction(() => singletonsForUi.controllerMap.size === 0);
}

async function openAndClose(page: Page, host: HostFields): Promise<number> {
  const seen = untilPromptIsSeen(page);
  const startedAt = performance.timeOrigin + performance.now();
  await openHosts(page, host);
  const duration = (await seen) - startedAt;
  await closeTabs(page);
  return duration;
}

/** The window's retained memory in megabytes: objects, DOM and buffers. */
async function memoryOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await page.waitForTimeout(1000);
  for (let round = 0; round < 3; round++) await session.send("HeapProfiler.collectGarbage");
  const usage = (await session.send("Runtime.getHeapUsage")) as Record<string, number>;
  await session.detach();
  return (usage.usedSize! + (usage.embedderHeapUsedSize ?? 0) + (usage.backingStorageSize ?? 0)) / 2 ** 20;
}

const judge = (ratio: number, limit: number) =>
  `${ratio.toFixed(2)} (${ratio <= limit ? "good" : `over ${limit}`})`;

const engine = median(await timeEngine());
const program = await startProgram(bench);
const page = await program.window(3);
await page.waitForFunction(() => storeForUi.store.getState().authorized);
const host = await storeHost(page);

const times: number[] = [];
for (let tab = 0; tab < FEW_TABS; tab++) times.push(await openAndClose(page, host));
const few = await memoryOf(page);
for (let tab = FEW_TABS; tab < MANY_TABS; tab++) times.push(await openAndClose(page, host));
const many = await memoryOf(page);
const tab = median(times);
console.log(
  `first prompt: ${tab.toFixed()} ms, engine ${engine.toFixed()} ms, ratio ${judge(tab / engine, TIME_LIMIT)}`,
);
console.log(
  `memory: ${many.toFixed(1)} MB after ${MANY_TABS} tabs, ${few.toFixed(1)} MB after ${FEW_TABS}, ratio ${judge(many / few, MEMORY_LIMIT)}`,
);
await cleanUp();
process.exit(tab / engine <= TIME_LIMIT && many / few <= MEMORY_LIMIT ? 0 : 1);
