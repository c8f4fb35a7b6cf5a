import { once } from "node:events";
import { readFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import { LIVE_TERMINAL_DEEPLINK } from "#shared/sharing/invite-link.ts";
import { type Device, settled, startDevice } from "../background-process/src/account/test-program.ts";
import { type CloudService, startCloudService } from "../cloud-service/start-cloud-service.ts";
import type { Program } from "./program.ts";
import { childrenOf } from "./sshd.ts";
import { untilEqual } from "./tab-bar.ts";
import { Teammate, type TeamService } from "./team.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import { untilConnected, untilTerminalHasFocus } from "./terminal-tabs.ts";

/** The real service at an address that stays ours while the service is away. */
export async function startRestartableCloud(test: Pick<TestContext, "after">) {
  const folder = temporaryFolder(test);
  const sockets: Socket[] = [];
  let service: CloudService | undefined;
  const port = createServer((socket) => {
    sockets.push(socket);
    if (service) service.accept(socket);
    else socket.destroy();
  }).listen(0, "127.0.0.1");
  await once(port, "listening");
  const address = `http://127.0.0.1:${(port.address() as AddressInfo).port}`;
  const cloud = {
    address,
    readMails: () => service!.readMails(),
    countBytes: () => sockets.reduce((sum, socket) => sum + socket.bytesRead + socket.bytesWritten, 0),
    async start() {
      service = await startCloudService({ folder, heldAddress: address, loopbackCandidatesOnly: true });
    },
    async stop() {
      const running = service;
      service = undefined;
      await running?.close();
    },
  };
  test.after(() => cloud.stop().then(() => void port.close()));
  await cloud.start();
  return cloud;
}

/** The real program without an account. */
export async function startGuest(test: TestContext, service: { address: string }): Promise<Device> {
  const device = await startDevice(test, service);
  await settled(device);
  return device;
}

/** The real program, signed in to an account that may share. */
export async function startSharer(
  test: TestContext,
  service: TeamService,
  account?: Teammate,
): Promise<Device> {
  const { login } = account ?? (await Teammate.signUp(test, service, "ada"));
  const device = await startGuest(test, service);
  await device.ask("LOGIN", login);
  await device.page.waitForFunction(() => storeForUi.store.getState().multiplayer.isMultiplayerEnabled);
  return device;
}

const widgetOf = (page: Page): Locator =>
  page.getByRole("list", { name: "Tabs" }).getByRole("button", { name: "Multiplayer", exact: true });
export const sharingMenuOf = (page: Page): Locator => page.getByRole("dialog", { name: "Multiplayer" });
export const overlayOf = (page: Page): Locator => page.getByRole("region", { name: "Remote control" });

export async function openSharingMenu(page: Page): Promise<Locator> {
  await widgetOf(page).click();
  await sharingMenuOf(page).waitFor();
  return sharingMenuOf(page);
}

export async function closeSharingMenu(page: Page): Promise<void> {
  await sharingMenuOf(page).press("Escape");
  await sharingMenuOf(page).waitFor({ state: "detached" });
}

/** Presses a button of the widget's menu, which stays open unless the session has ended. */
export async function pressInSharingMenu(page: Page, name: string): Promise<void> {
  await (await openSharingMenu(page)).getByRole("button", { name, exact: true }).click();
}

/** Shares the terminal on screen by its widget, and returns the link. */
export async function shareTerminal(page: Page): Promise<string> {
  await pressInSharingMenu(page, "Copy link");
  await sharingMenuOf(page).getByRole("button", { name: "Stop multiplayer" }).waitFor();
  await closeSharingMenu(page);
  return page.evaluate(
    () => Object.values(storeForUi.store.getState().multiplayer.connections)[0]!.inviteLink,
  );
}

/** Hands a link to a running program, as the page behind it does, and agrees to join. */
export async function followLink({ program, page }: Device, link: string): Promise<void> {
  await program.startAgain([LIVE_TERMINAL_DEEPLINK + new URL(link).hash]);
  await agreeToJoin(page);
}

export async function agreeToJoin(page: Page): Promise<void> {
  const question = page.getByRole("dialog", { name: "Join a shared terminal?" });
  await question.getByRole("button", { name: "Join", exact: true }).click();
}

export async function joinByLink(guest: Device, link: string): Promise<void> {
  await followLink(guest, link);
  await untilJoined(guest.page);
}

export async function untilJoined(page: Page): Promise<void> {
  await untilConnected(page);
  await page.waitForFunction(() =>
    Object.values(storeForUi.store.getState().multiplayer.connections).some(
      (each) => each.currentControlOwner,
    ),
  );
  await untilTerminalHasFocus(page);
}

/** The names in the session, each with "*" for the control owner and "?" for a waiting request. */
export const peopleIn = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    Object.values(storeForUi.store.getState().multiplayer.connections).flatMap(
      ({ participants, controlRequests }) =>
        participants.map(({ username, isControlOwner, participantId }) => {
          const isAsking = controlRequests.some((request) => request.participantId === participantId);
          return username + (isControlOwner ? "*" : "") + (isAsking ? "?" : "");
        }),
    ),
  );

export async function untilPeopleAre(pages: Page[], ...names: string[]): Promise<void> {
  for (const page of pages) await untilEqual(() => peopleIn(page), names);
}

/** The size, cursor, text and colours of the window's first terminal, without its scrollback. */
const screenOf = (page: Page) =>
  page.evaluate(() => {
    const { terminal } = [...singletonsForUi.mediatorPool.values()][0]!.terminalApi;
    const { active } = terminal.buffer;
    const rows = Array.from({ length: terminal.rows }, (_, row) => {
      const line = active.getLine(active.baseY + row)!;
      let colors = 0;
      for (let column = 0; column < terminal.cols; column++) {
        colors = (colors * 31 + line.getCell(column)!.getBgColor()) | 0;
      }
      return `${line.translateToString(true).trimEnd()} #${colors}`;
    });
    return { columns: terminal.cols, buffer: active.type, cursor: [active.cursorX, active.cursorY], rows };
  });

export async function untilScreensAreEqual(host: Page, ...guests: Page[]): Promise<void> {
  for (const guest of guests) {
    // Only the rows that differ, so that a failure can be read.
    await untilEqual(async () => {
      const [{ rows, ...wanted }, { rows: shownRows, ...shown }] = await Promise.all([
        screenOf(host),
        screenOf(guest),
      ]);
      const expected = [JSON.stringify([wanted, rows.length]), ...rows];
      const actual = [JSON.stringify([shown, shownRows.length]), ...shownRows];
      return expected.flatMap((row, index) => (row === actual[index] ? [] : [row, actual[index]]));
    }, []);
  }
}

/** A process and all that it has started. */
export const familyOf = (pid: number): number[] => [pid, ...childrenOf(pid).flatMap(familyOf)];

/** The process ids of a program's browser and all its helpers. */
export function browserProcessesOf({ process }: Program): number[] {
  const isBrowser = (pid: number) =>
    readFileSync(`/proc/${pid}/cmdline`, "utf8").includes("--remote-debugging-pipe");
  return childrenOf(process.pid!).filter(isBrowser).flatMap(familyOf);
}

/** A process that has ended meanwhile is passed over. */
export function signalAll(pids: readonly number[], signal: NodeJS.Signals): void {
  for (const pid of pids) {
    try {
      process.kill(pid, signal);
    } catch {}
  }
}
