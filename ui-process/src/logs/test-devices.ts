/*
 * Sets up what the tests of session logs run on: two programs of one team owner, a cloud service,
 * and relays in between. The relays let a test disturb one route while the others keep working.
 * After the start, `signIn` has to come before `connect`, because it is what prepares the server
 * and makes the first device trust it.
 */
import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { freePort } from "#testing/free-port.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { logRow, logsFolderOf, switchAutocomplete, untilEntry, untilPrompt } from "#testing/session-logs.ts";
import { closeTabByButton, tabsOf, untilTabsAre } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { startTeam } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startCloudService } from "../../../cloud-service/start-cloud-service.ts";

/** Closes the window's only tab. */
export async function closeTab(page: Page): Promise<void> {
  // Playwright refuses to hover over a locator with several matches, so exactly one tab may be
  // open here.
  await tabsOf(page).hover();
  await closeTabByButton(tabsOf(page));
  await untilTabsAre(page, []);
}

export const markOf = (page: Page, label: string) =>
  logRow(page, label).getByRole("button", { name: "Bookmark" });

/** Two real programs for the owner of a team. `line` leads from the first to the service, `storeLine` to its log store. */
export async function startTwoDevices(t: TestContext) {
  const folder = temporaryFolder(t);
  // The relays need the service's port and the service needs the address of a relay, so the port
  // is chosen before any of them starts.
  const port = await freePort();
  const [line, storeLine] = [await startTcpRelay(t, port), await startTcpRelay(t, port)];
  const service = await startCloudService({
    folder,
    port,
    publicAddress: `http://127.0.0.1:${storeLine.port}`,
  });
  t.after(() => service.close());
  // Only the first device is given the relay's address, so trouble on `line` leaves the second
  // device and the team alone.
  const [first, second, { owner }] = await Promise.all([
    startDevice(t, { address: `http://127.0.0.1:${line.port}` }),
    startDevice(t, service),
    startTeam(t, service),
  ]);
  const { page } = first;
  await Promise.all([first, second].map(settled));
  return {
    ...{ folder, service, line, storeLine, owner, first, second, page },
    here: logsFolderOf(first.program),
    there: logsFolderOf(second.program),
    // Waits for the entry on the first device, and throws if that entry carries no log data.
    nameOf: async (label: string) => (await untilEntry(page, label)).session_log_data!.name,
    /** Signs both devices in, and gives the first a server to connect to. */
    async signIn() {
      await Promise.all(
        [first, second].map(async (device) => {
          await device.ask("LOGIN", owner.login);
          // A finished login request is not enough: both windows must also hold the two entries of
          // `vault.logs`.
          await device.page.waitForFunction(() => storeForUi.store.getState().vault.logs.length === 2);
        }),
      );
      await switchAutocomplete(page, "DISABLED");
      const server = await startServerWithKey(t, page);
      await trustServer(page, server.sshd);
      return server;
    },
    async connect(host: HostFields): Promise<void> {
      await openHosts(page, host);
      await untilPrompt(page);
    },
  };
}
