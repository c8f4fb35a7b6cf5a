import type { Socket } from "node:net";
import { readExactly } from "./read-exactly.ts";

/**
 * Performs the handshake with a SOCKS 4, 4a or 5 client and opens the requested channel. Returns undefined if the
 * request was refused.
 */
export async function acceptSocks<Channel>(
  socket: Socket,
  open: (host: string, port: number) => Promise<Channel>,
): Promise<Channel | undefined> {
  const [version, methodCount] = await readExactly(socket, 2);
  const isOld = version === 4;
  let target: Target | undefined;
  if (isOld) {
    target = await readOldRequest(socket, methodCount!);
  } else if (version === 5) {
    await readExactly(socket, methodCount!);
    socket.write(Buffer.from([5, 0]));
    target = await readRequest(socket);
  }
  const channel = target && (await open(target.host, target.port).catch(() => undefined));
  const [granted, refused] = isOld ? [0x5a, 0x5b] : [0, 5];
  const status = channel ? granted : refused;
  socket.write(Buffer.from(isOld ? [0, status, 0, 0, 0, 0, 0, 0] : [5, status, 0, 1, 0, 0, 0, 0, 0, 0]));
  if (!channel) socket.end();
  return channel;
}

interface Target {
  host: string;
  port: number;
}

const CONNECT = 1;

async function readRequest(socket: Socket): Promise<Target | undefined> {
  const [, command, , addressType, first] = await readExactly(socket, 5);
  // The first byte of the address has been read; for a name it is the length.
  const restLength = { 1: 3, 3: first!, 4: 15 }[addressType!];
  if (restLength === undefined) return undefined;
  const rest = await readExactly(socket, restLength + 2);
  const port = rest.readUInt16BE(restLength);
  const address = rest.subarray(0, restLength);
  if (command !== CONNECT) return undefined;
  if (addressType === 3) return { host: address.toString(), port };
  const bytes = Buffer.concat([Buffer.from([first!]), address]);
  if (addressType === 1) return { host: bytes.join("."), port };
  return { host: bytes.toString("hex").match(/.{4}/g)!.join(":"), port };
}

async function readOldRequest(socket: Socket, command: number): Promise<Target | undefined> {
  const request = await readExactly(socket, 6);
  const port = request.readUInt16BE(0);
  const address = request.subarray(2);
  const readText = () => readExactly(socket, (beginning) => beginning.indexOf(0) + 1 || undefined);
  await readText(); // the user's name
  // An address of this form says that a name follows.
  const isName = address.subarray(0, 3).every((byte) => byte === 0) && address[3] !== 0;
  const host = isName ? (await readText()).toString("latin1").slice(0, -1) : address.join(".");
  return command === CONNECT ? { host, port } : undefined;
}
