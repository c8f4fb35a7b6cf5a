// Compares the time to the first prompt of a tab with that of the SSH engine alone, on the same server. Then
// measures the memory that closed tabs leave behind, and how a crowded window keeps up: node bench/tabs.ts

import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";
import { bench, cleanUp, median } from "./support/bench-host.ts";
import { judge } from "./support/judge.ts";
import { memoryOf } from "./support/page-memory.ts";
import { closeTabs } from "./tabs/close-tabs.ts";
import { judgeEchoInPanes, judgePalette, judgeSplitting, judgeSwitching } from "./tabs/crowded-window.ts";

const ROUNDS = 9;
const FEW_TABS = 10;
const MANY_TABS = 50;
/** The most that a tab may take, as a multiple of the engine's time. */
const TIME_LIMIT = 2.5;
/** The most that the window may hold after many tabs, as a multiple of what it holds after a few. */
const MEMORY_LIMIT = 1.1;
const prompt = /[#$] $/;

const program = await startProgram(bench);
const page = await program.window(3);
const { sshd, key, saveHost } = await startServerWithKey(bench, page, ["MaxStartups 100"]);
await trustServer(page, sshd);
const host = await saveHost("bench");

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

async function openAndClose(page: Page, host: HostFields): Promise<number> {
  const seen = untilPromptIsSeen(page);
  const startedAt = performance.timeOrigin + performance.now();
  await openHosts(page, host);
  const duration = (await seen) - startedAt;
  await closeTabs(page);
  return duration;
}

const engine = median(await timeEngine());

const times: number[] = [];
for (let tab = 0; tab < FEW_TABS; tab++) times.push(await openAndClose(page, host));
const few = await memoryOf(page);
for (let tab = FEW_TABS; tab < MANY_TABS; tab++) times.push(await openAndClose(page, host));
const many = await memoryOf(page);
judge("first prompt of a tab, against the engine alone", [median(times), engine], TIME_LIMIT);
judge(`memory after ${MANY_TABS} tabs, against ${FEW_TABS}`, [many, few], MEMORY_LIMIT, "MB");

await judgeEchoInPanes(page, host);
await judgeSwitching(page, host);
await judgeSplitting(page, host);
await judgePalette(page, host);
await cleanUp();
process.exit();
