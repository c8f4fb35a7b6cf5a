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
 * And where in the answer the system tells how much the other end has not acknowledged. Linux also tells how much it has.
 */
const unacknowledged: Partial<Record<NodeJS.Platform, [...Option, missing: number, arrived?: number]>> = {
  linux: [6, 11, 24, 120],
  darwin: [0xffff, 0x1024, 0],
};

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

/**
 * If something that was sent has not arrived yet, how much has arrived before it. When that stays the same for a while,
 * the line is dead. Windows ends such a connection by itself.
 */
export async function deliveredSoFar(socket: Socket): Promise<number | undefined> {
  const place = unacknowledged[process.platform];
  if (!place) return undefined;
  const { default: koffi } = await import("koffi");
  const getOption = koffi
    .load(null)
    .func(
      "int getsockopt(int socket, int level, int option, _Out_ void *value, _Inout_ unsigned int *length)",
    );
  const [level, option, missing, arrived] = place;
  const answer = Buffer.alloc((arrived ?? missing) + 4);
  const handle = handleOf(socket);
  if (!handle || getOption(handle.fd, level, option, answer, [answer.length]) !== 0) return undefined;
  if (answer.readUInt32LE(missing) === 0) return undefined;
  return arrived === undefined ? 0 : answer.readUInt32LE(arrived);
}

/** Node has no call for these options. */
async function prepareSwitch(socket: Socket, option: Option | undefined): Promise<(() => void) | undefined> {
  if (!option) return undefined;
  const { default: koffi } = await import("koffi");
  const setOption = koffi
    .load(null)
    .func("int setsockopt(int socket, int level, int option, const int *value, unsigned int length)");
  return () => {
    const handle = handleOf(socket);
    if (handle) setOption(handle.fd, ...option, [1], 4);
  };
}

const handleOf = (socket: Socket) => (socket as unknown as { _handle: { fd: number } | null })._handle;
