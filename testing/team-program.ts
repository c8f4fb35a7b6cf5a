import type { TestContext } from "node:test";
import { type Device, settled, startDevice } from "../background-process/src/account/test-program.ts";
import { startTcpRelay, type TcpRelay } from "./tcp-relay.ts";
import type { Teammate, TeamService } from "./team.ts";

/** The real program as a further device of a teammate. `line` is its connection to the service. */
export async function startProgramOf(
  test: TestContext,
  service: TeamService,
  teammate: Teammate,
): Promise<Device & { line: TcpRelay }> {
  const line = await startTcpRelay(test, Number(new URL(service.address).port));
  const device = await startDevice(test, { address: `http://127.0.0.1:${line.port}` });
  await settled(device);
  await device.ask("LOGIN", teammate.login);
  await device.page.waitForFunction(() => storeForUi.store.getState().vault.items.length > 0);
  return { ...device, line };
}
