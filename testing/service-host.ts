import type { ChildProcess } from "node:child_process";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import type { EnvironmentInfo } from "#shared/environment/environment.ts";
import type { Link } from "#shared/link/link.ts";
import { connectIpcSocket } from "#shared/node/ipc-socket.ts";
import {
  OutOfProcessServiceClient,
  type SessionLogDecisions,
} from "#shared/service-protocol/service-client.ts";
import { UtilityProcess } from "../main-process/utility-processes/utility-process.ts";
import { useTestEnvironment } from "./environment.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const entry = join(import.meta.dirname, "../utilities-process/service-process.ts");

export interface TestServiceHost {
  process: ChildProcess;
  environment: EnvironmentInfo;
  /** Ends it as a log-out does. */
  end(): Promise<void>;
  connect(decisions?: SessionLogDecisions): Promise<{ link: Link; client: OutOfProcessServiceClient }>;
}

/**
 * Starts a service host as the main process does, with a home folder of its own. It ends with its last client or
 * with the test.
 */
export async function startServiceHost(
  test: TestContext,
  processes: Partial<UtilityProcesses> = {},
): Promise<TestServiceHost> {
  const homePath = temporaryFolder(test);
  const environment = useTestEnvironment(test, { homePath });
  process.env.HOME = homePath;
  const host = new UtilityProcess(entry, (link) => {
    link.provide(UTILITY_PROCESSES_MODULE, processes);
    return { deviceSettings: {}, userId: "" };
  });
  test.after(() => host.end());
  const ipcId = await host.ipcId;
  return {
    process: host.subprocess,
    environment,
    end: () => host.end(),
    async connect(decisions) {
      const link = await connectIpcSocket(ipcId);
      test.after(() => link.close());
      return { link, client: new OutOfProcessServiceClient(link, decisions) };
    },
  };
}
