import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { takeEvery } from "typed-redux-saga";
import type { PageServer } from "#native/desktop-shell/pages/page-server.ts";
import { logout } from "#shared/actions/account.ts";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { UtilityBootData } from "#shared/boot-data.ts";
import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { EXEC_ANALYTICS_CHANNEL, SECURE_ENCLAVE_MODULE, UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { APPSPACE, selectSocketRoot, socketPathOf } from "#shared/ipc-socket/socket-path.ts";
import type { Link } from "#shared/link/link.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { handOverSocket } from "#shared/node/handed-over-socket.ts";
import type { SettingsFile } from "#shared/node/settings-file.ts";
import { processScript } from "../process-scripts.ts";
import { secureEnclave } from "../secure-enclave/secure-enclave.ts";
import { FidoProcessAllocator } from "./fido-process-allocator.ts";
import type { ProcessAllocator } from "./process-allocator.ts";
import { ServiceProcessPool } from "./service-process-pool.ts";
import { UtilityProcess } from "./utility-process.ts";

type Kind = "service" | "fido";

interface ExecReport {
  type: "EXEC_CHANNEL_OPEN_FAILED";
  softwareVersion?: string;
  comment?: string;
}

interface OrchestratorServices {
  runner: WorkflowRunner;
  dispatch(action: Action): unknown;
  settingsFile: Pick<SettingsFile, "share">;
  /** Overrides the folder of the utility processes' scripts. */
  scriptFolder?: string;
}

/** Starts utility processes on request, and ends them all when the user logs out or quits. */
export class NodeProcessOrchestrator {
  readonly #services: OrchestratorServices;
  readonly #allocators = new Map<Kind, ProcessAllocator>();
  /** The processes that can be connected to, by IPC id. */
  readonly #reachable = new Map<string, UtilityProcess>();

  constructor(services: OrchestratorServices) {
    this.#services = services;
  }

  watchProcesses(): void {
    removeStaleSockets();
    const closeAll = () => this.closeAllProcesses();
    this.#services.runner.run(function* () {
      yield* takeEvery(logout.success.type, closeAll);
    });
  }

  /**
   * Lets a page or a process request utility processes, and receives its reports. Resolves when that client is gone,
   * and so are the service hosts that it has used.
   */
  async serve(link: Link): Promise<void> {
    const serviceHosts = new Set<Promise<unknown>>();
    link.provide(UTILITY_PROCESSES_MODULE, {
      requestServiceProcess: () => {
        const ipcId = this.#allocate("service");
        const exited = ipcId.then((id) => this.#reachable.get(id)?.exited).catch(() => {});
        serviceHosts.add(exited);
        void exited.then(() => serviceHosts.delete(exited));
        return ipcId;
      },
      requestFidoProcess: () => this.#allocate("fido"),
    } satisfies UtilityProcesses);
    link.on<ExecReport>(EXEC_ANALYTICS_CHANNEL, ({ softwareVersion, comment }) => {
      this.#services.dispatch(analytics("execChannelOpenFailed", { softwareVersion, comment }));
    });
    await link.closed;
    await Promise.all(serviceHosts);
  }

  /** Hands the connections that pages open to `/ipc/<id>` to the process with that id. */
  connectPages(pages: PageServer): void {
    pages.onUpgrade("ipc", (ipcId, request, socket, head) => {
      const process = this.#reachable.get(ipcId);
      if (process) handOverSocket(process.subprocess, request, socket, head);
      else socket.destroy();
    });
  }

  async untilUploadsEnd(): Promise<void> {
    await Promise.all([...this.#reachable.values()].map((process) => process.untilUploadsEnd()));
  }

  async closeAllProcesses(): Promise<void> {
    const allocators = [...this.#allocators.values()];
    // The next request starts afresh.
    this.#allocators.clear();
    await Promise.all(allocators.map((allocator) => allocator.closeAllServiceProcesses()));
  }

  #allocate(kind: Kind): Promise<string> {
    let allocator = this.#allocators.get(kind);
    if (!allocator) {
      const Allocator = kind === "fido" ? FidoProcessAllocator : ServiceProcessPool;
      allocator = new Allocator(() => this.#makeProcess(kind));
      this.#allocators.set(kind, allocator);
    }
    return allocator.allocate();
  }

  #makeProcess(kind: Kind): UtilityProcess {
    const { scriptFolder } = this.#services;
    const name = `${kind}-process.ts`;
    const script = scriptFolder ? join(scriptFolder, name) : processScript(`utilities-process/${name}`);
    const process = new UtilityProcess(script, (link): UtilityBootData => {
      void this.serve(link);
      link.provide(SECURE_ENCLAVE_MODULE, secureEnclave);
      const deviceSettings = this.#services.settingsFile.share(link, false);
      return { deviceSettings, userId: crashReporting.user?.id ?? "" };
    });
    process.ipcId.then(
      async (ipcId) => {
        this.#reachable.set(ipcId, process);
        await process.exited;
        this.#reachable.delete(ipcId);
        rmSync(socketPathOf(ipcId), { force: true });
      },
      // The error reaches whoever requests the process; there may be no such caller yet.
      () => {},
    );
    return process;
  }
}

/** A process that was killed together with the main process has left its socket behind. */
function removeStaleSockets(): void {
  const root = selectSocketRoot(getEnvironment());
  if (process.platform === "win32") return;
  for (const name of readdirSync(root))
    if (name.startsWith(APPSPACE)) rmSync(join(root, name), { force: true });
}
