import type { Socket } from "node:net";

/** The level of a socket's own options, and the option, as the system's headers number them. */
const options: Partial<Record<NodeJS.Platform, [level: number, inLine: number]>> = {
  linux: [1, 10],
  darwin: [0xffff, 0x100],
};

/**
 * Has the system deliver a connected socket's urgent data among the rest, where it was sent. Otherwise that byte is
 * missing from the data. Node has no call for this.
 */
export async function readUrgentDataInLine(socket: Socket): Promise<void> {
  const option = options[process.platform];
  if (!option) return;
  const { default: koffi } = await import("koffi");
  const setOption = koffi
    .load(null)
    .func("int setsockopt(int socket, int level, int option, const int *value, unsigned int length)");
  const { _handle: handle } = socket as unknown as { _handle: { fd: number } | null };
  if (handle) setOption(handle.fd, ...option, [1], 4);
}
