import { UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";
import { loadFromBridge } from "./load-from-bridge.ts";

/** Borrows a service process for exclusive use. It exits when the link is closed or the page is gone. */
export async function borrowServiceProcess(): Promise<Link> {
  return connectToUtilityProcess(await loadFromBridge(UTILITY_PROCESSES_MODULE).requestServiceProcess());
}

export async function connectToUtilityProcess(ipcId: string): Promise<Link> {
  const socket = new WebSocket(`/ipc/${ipcId}`);
  await new Promise((resolve, reject) => {
    socket.addEventListener("open", resolve);
    socket.addEventListener("close", () => reject(new Error("The service process cannot be reached.")));
  });
  return new Link(webSocketChannel(socket));
}
