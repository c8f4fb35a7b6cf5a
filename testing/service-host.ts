import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { type EnvironmentInfo, environmentArgument } from "#shared/environment/environment.ts";
import { Link } from "#shared/link/link.ts";
import { localSocketChannel } from "#shared/link/local-socket-channel.ts";
import {
  OutOfProcessServiceClient,
  type SessionLogDecisions,
} from "#shared/service-protocol/service-client.ts";
import { useTestEnvironment } from "./environment.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const entry = join(import.meta.dirname, "../utilities-process/service-process/service-host.child.ts");

export interface TestServiceHost {
  process: ChildProcess;
  environment: EnvironmentInfo;
  connect(decisions?: SessionLogDecisions): Promise<{ link: Link; client: OutOfProcessServiceClient }>;
}

/** Starts a real service host, which ends with its last client or with the test. */
export async function startServiceHost(test: TestContext): Promise<TestServiceHost> {
  const homePath = temporaryFolder(test);
  const environment = useTestEnvironment(test, { homePath });
  const socketPath = join(environment.userDataPath, "socket");
  const host = fork(entry, [socketPath, environmentArgument(environment)], {
    env: { ...process.env, HOME: homePath },
  });
  test.after(() => host.kill("SIGKILL"));
  await once(host, "message");
  return {
    process: host,
    environment,
    async connect(decisions) {
      const socket = connect(socketPath);
      await once(socket, "connect");
      const link = new Link(localSocketChannel(socket));
      test.after(() => link.close());
      return { link, client: new OutOfProcessServiceClient(link, decisions) };
    },
  };
}
