/*
 * Gives the page a function that connects to a service process, requests a flood of chunks and
 * measures what arrives.
 */
import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";

interface FloodResult {
  bytes: number;
  isInOrder: boolean;
  /**
   * The largest backlog in bytes, as the sender saw it.
   */
  mostWaiting: number;
}

declare global {
  var receiveFlood: (ipcId: string, count: number, size: number) => Promise<FloodResult>;
}

/** Receives a service process's chunks. Every tenth is handled late, so that the page is slower than the process. */
globalThis.receiveFlood = async (ipcId, count, size) => {
  const link = new Link(webSocketChannel(new WebSocket(`/ipc/${ipcId}`)));
  let bytes = 0;
  let next = 0;
  let isInOrder = true;
  link.on<Uint8Array>("chunk", (chunk) => {
    // The chunk may be a view into a larger buffer, so its offset counts.
    const index = new DataView(chunk.buffer, chunk.byteOffset).getUint32(0);
    // Stays false after the first gap.
    isInOrder &&= index === next++;
    bytes += chunk.length;
    return index % 10 === 0 ? new Promise((resolve) => setTimeout(resolve)) : undefined;
  });
  const service = link.use<{ flood(size: { count: number; size: number }): number }>("test");
  const mostWaiting = await service.flood({ count, size });
  link.close();
  return { bytes, isInOrder, mostWaiting };
};
