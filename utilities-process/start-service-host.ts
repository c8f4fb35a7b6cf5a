import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { UPLOADING_CHANNEL, UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { ExecAnalytics } from "#shared/connecting/exec-analytics.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { SecurityKeys } from "#shared/fido/security-keys.ts";
import type { Link } from "#shared/link/link.ts";
import { connectIpcSocket } from "#shared/node/ipc-socket.ts";
import { createServiceHost } from "./service-process/service-host.ts";
import type { ServeClient } from "./utility-process.ts";

/** The service host with what it takes from the main process. */
export function startServiceHost(main: Link): ServeClient {
  const processes = main.use<UtilityProcesses>(UTILITY_PROCESSES_MODULE);
  return createServiceHost({
    execAnalytics: new ExecAnalytics({ send: (channel, report) => main.emit(channel, report) }),
    securityKeys: new SecurityKeys(async () => connectIpcSocket(await processes.requestFidoProcess())),
    onUploading: () => main.emit(UPLOADING_CHANNEL),
    getKeepaliveInterval: () => Number(LocalStorage.getKeepAliveInterval()) || 0,
  });
}
