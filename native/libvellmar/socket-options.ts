import type { Socket } from "node:net";

/** The level of an option and the option itself, as the system's headers number them. */
type Option = [level: number, option: number];

const urgentDataInLine: Partial<Record<NodeJS.Platform, Option>> = {
  linux: [1, 10],
  darwin: [0xffff, 0x100],
};
/** Other systems have no such option, or no such delay. */
const quickAcknowledgement: Partial<Record<NodeJS.Platform, Option>> = { linux: [6, 12] };

/**
 * Has the system deliver a connected socket's urgent data among the rest, where it was sent. Otherwise that byte is
 * missing from the data.
 */
export async function readUrgentDataInLine(socket: Socket): Promise<void> {
  const switchOn = await prepareSwitch(socket, urgentDataInLine[process.platform]);
  switchOn?.();
}

/**
 * Has the system acknowledge at once what arrives, not only after 40 ms. Some servers hold back each small packet until
 * then, so that whatever runs over the connection stands still together.
 */
export async function acknowledgeAtOnce(socket: Socket): Promise<void> {
  const switchOn = await prepareSwitch(socket, quickAcknowledgement[process.platform]);
  // The system goes back to its delay by itself.
  if (switchOn) socket.on("data", switchOn);
}

/** Node has no call for these options. */
async function prepareSwitch(socket: Socket, option: Option | undefined): Promise<(() => void) | undefined> {
  if (!option) return undefined;
  const { default: koffi } = await import("koffi");
  const setOption = koffi
    .load(null)
    .func("int setsockopt(int socket, int level, int option, const int *value, unsigned int length)");
  return () => {
    const { _handle: handle } = socket as unknown as { _handle: { fd: number } | null };
    if (handle) setOption(handle.fd, ...option, [1], 4);
  };
}
