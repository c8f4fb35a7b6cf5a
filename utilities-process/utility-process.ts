import type { UtilityBootData } from "#shared/boot-data.ts";
import { HANDED_OUT_CHANNEL, IPC_ID_CHANNEL, LEAVE_CLIENTS_CHANNEL } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { makeSocketId } from "#shared/ipc-socket/socket-path.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";
import { onHandedOverSocket } from "#shared/node/handed-over-socket.ts";
import { serveIpcSocket } from "#shared/node/ipc-socket.ts";
import { reachDistantHosts } from "#shared/node/reach-distant-hosts.ts";
import { startCrashReporting } from "#shared/node/start-crash-reporting.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";

/** Takes a client, and resolves once it has gone and everything that ran for it has ended. */
export type ServeClient = (client: Link) => Promise<void>;

/** How long running work may take to end when the main process asks for that, or has died. */
const LAST_WORK_MS = 2000;

/** The client that requested the process may be gone before connecting to it. */
const FIRST_CLIENT_MS = 30_000;

/**
 * Runs a utility process. Pages reach it through sockets that main has checked and hands over, other processes
 * through its local socket. It ends with its last client, and with the main process.
 */
export async function runUtilityProcess(startService: (main: Link) => Promise<ServeClient>): Promise<void> {
  startCrashReporting("node", getEnvironment().userDataPath);
  reachDistantHosts();
  const main = new Link(processChannel(process));
  const clients = new Set<Link>();
  const endUnused = () => clients.size === 0 && process.exit();
  main.on(HANDED_OUT_CHANNEL, () => void setTimeout(endUnused, FIRST_CLIENT_MS));
  const { userId } = await receiveBootData<UtilityBootData>(main);
  if (userId) logger.setUser({ id: userId });

  const serveClient = await startService(main);
  const addClient = async (client: Link) => {
    clients.add(client);
    await serveClient(client).catch((error) => logger.exception("Serving a client failed", error));
    clients.delete(client);
    if (clients.size === 0) await end();
  };
  onHandedOverSocket(addClient);
  const ipcId = makeSocketId();
  const stopServing = await serveIpcSocket(ipcId, addClient);
  const end = async () => {
    stopServing();
    await logger.flush(LAST_WORK_MS);
    process.exit();
  };
  const leaveClients = () => {
    if (clients.size === 0) void end();
    for (const client of clients) client.close();
  };
  main.on(LEAVE_CLIENTS_CHANNEL, leaveClients);
  main.emit(IPC_ID_CHANNEL, ipcId);

  await main.closed;
  setTimeout(() => process.exit(), LAST_WORK_MS);
  leaveClients();
}
