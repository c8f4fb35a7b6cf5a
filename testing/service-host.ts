import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { Link } from "#shared/link/link.ts";
import { localSocketChannel } from "#shared/link/local-socket-channel.ts";
import {
  OutOfProcessServiceClient,
  type SessionLogDecisions,
} from "#shared/service-protocol/service-client.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const entry = join(import.meta.dirname, "../utilities-process/service-process/service-host.child.ts");

export interface TestServiceHost {
  process: ChildProcess;
  sessionLogsFolder: string;
  connect(decisions?: SessionLogDecisions): Promise<{ link: Link; client: OutOfProcessServiceClient }>;
}

/** Starts a real service host, which ends with its last client or with the test. */
export async function startServiceHost(test: TestContext): Promise<TestServiceHost> {
  const folder = temporaryFolder(test);
  const socketPath = join(folder, "socket");
  const sessionLogsFolder = join(folder, "logs");
  const host = fork(entry, [socketPath], {
    env: { ...process.env, HOME: folder, TEST_SESSION_LOGS: sessionLogsFolder },
  });
  test.after(() => host.kill("SIGKILL"));
  await once(host, "message");
  return {
    process: host,
    sessionLogsFolder,
    async connect(decisions) {
      const socket = connect(socketPath);
      await once(socket, "connect");
      const link = new Link(localSocketChannel(socket));
      test.after(() => link.close());
      return { link, client: new OutOfProcessServiceClient(link, decisions) };
    },
  };
}
