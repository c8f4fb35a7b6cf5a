// Whether any process grows while the user connects, browses files, forwards a port and closes it all, again and
// again: node bench/long-use.ts
import assert from "node:assert/strict";
import { setTimeout as sleep } from "node:timers/promises";
import { openHosts } from "#testing/connection-flow.ts";
import { card } from "#testing/lists.ts";
import {
  openForwardingScreen,
  runningMark,
  saveRule,
  startDownloadServer,
  startRule,
} from "#testing/port-forwarding.ts";
import { openSftpScreen } from "#testing/sftp-screen.ts";
import { runInTerminal, untilConnected, untilTerminalHasFocus } from "#testing/terminal-tabs.ts";
import { startOnSftpScreen } from "../ui-process/src/sftp/test-screen.ts";
import { bench, cleanUp } from "./support/bench-host.ts";
import { Inspector } from "./support/inspector.ts";
import { judge } from "./support/judge.ts";
import { memoryOfProcesses } from "./support/process-memory.ts";
import { closeTabs } from "./tabs/close-tabs.ts";

/**
 * Each round walks through a terminal, the SFTP screen and a port-forwarding rule in one window
 * that stays open throughout. Memory is read after 20 rounds and again after 100, so growth over
 * the 80 rounds between decides the result, while caches filled early on are in both figures. A
 * round has to close or stop what it opened, because the next one starts from the same window.
 */
const WARM_ROUNDS = 20;
const ROUNDS = 100;

/**
 * Port 0 lets each Node process take a free port for its inspector, so that several processes
 * don't compete for one.
 */
const { program, page, direct, right } = await startOnSftpScreen(bench, {
  env: { NODE_OPTIONS: "--inspect-port=0" },
});
const server = await startDownloadServer(bench, 1);
const rule = await saveRule(page, "tunnel", direct, { remote_port: server.port });

async function useEverything(): Promise<void> {
  await openHosts(page, direct);
  await untilConnected(page);
  await untilTerminalHasFocus(page);
  await runInTerminal(page, "seq 2000");
  await closeTabs(page);

  await openSftpScreen(page);
  await right.choose("direct");
  await right.goTo("/usr/bin");
  await right.button("Actions").click();
  await page.getByRole("menuitem", { name: "Close" }).click();

  await page.keyboard.press("Control+1");
  await openForwardingScreen(page);
  await startRule(page, "tunnel");
  // Traffic has to pass through the rule, or the run stops here.
  assert.ok(await server.throughPort(rule.port));
  await card(page, "tunnel").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Disconnect" }).click();
  // The next round starts the same rule again, so this one waits until its mark has left the page.
  await runningMark(page, "tunnel").waitFor({ state: "detached" });
}

/**
 * Kept by process id across both measurements, so that a process is attached to once, even if it
 * first appears in the second.
 */
const inspectors = new Map<number, Inspector>();

/** After a garbage collection in the page and in our processes, which put it off while they have memory to spare. */
async function measure() {
  // A function, because the list is read twice: first for the process ids, then for the figures
  // after the collections.
  const list = () => memoryOfProcesses(program.process.pid!, program.userDataPath);
  const session = await page.context().newCDPSession(page);
  await session.send("HeapProfiler.collectGarbage");
  await session.detach();
  for (const { pid } of list().filter(({ kind }) => kind.includes("."))) {
    if (!inspectors.has(pid)) inspectors.set(pid, await Inspector.attach(program, pid));
    await inspectors.get(pid)!.collectGarbage();
  }
  await sleep(3000);
  return list();
}

try {
  for (let round = 0; round < WARM_ROUNDS; round++) await useEverything();
  const before = await measure();
  for (let round = WARM_ROUNDS; round < ROUNDS; round++) await useEverything();
  const after = await measure();
  // One extra process is enough to exceed the limit: 9 against 8 gives 1.125.
  judge(
    `processes after ${ROUNDS} rounds, against ${WARM_ROUNDS}`,
    [after.length, before.length],
    1,
    "processes",
  );
  for (const { pid, kind, own } of after) {
    // Processes are matched by id. One that started in between has no earlier figure and is
    // skipped here, but it still counts in the comparison above.
    const earlier = before.find((other) => other.pid === pid)?.own;
    if (earlier) judge(`${kind} after ${ROUNDS} rounds, against ${WARM_ROUNDS}`, [own, earlier], 1.15, "MB");
  }
} finally {
  for (const inspector of inspectors.values()) inspector.close();
  await cleanUp();
}
// Not reached if something above threw, so that the error still ends the run. Otherwise it ends
// the process even if handles are open.
process.exit();
