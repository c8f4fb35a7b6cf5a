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
  // A greeting of SOCKS 5 lists the ways to log in. It mostly arrives whole, so that one read is quicker than two.
  const [version, command] = await readExactly(socket, (beginning) =>
    beginning.length < 2 ? undefined : beginning[0] === 5 ? 2 + beginning[1]! : 2,
  );
  const isOld = version === 4;
  let target: Target | undefined;
  if (isOld) {
    target = await readOldRequest(socket, command!);
  } else if (version === 5) {
    socket.write(Buffer.from([5, 0]));
    target = await readRequest(socket);
  }
  const channel = target && (await open(target.host, target.port).catch(() => undefined));
  const [granted, refused] = isOld ? [0x5a, 0x5b] : [0, 5];
  const status = channel ? granted : refused;
  socket.write(Buffer.from(isOld ? [0, status, 0, 0, 0, 0, 0, 0] : [5, status, 0, 1, 0, 0, 0, 0, 0, 0]));
  // What a refused client still sends has to be read, or the socket would never close.
  if (!channel) socket.end().resume();
  return channel;
}

interface Target {
  host: string;
  port: number;
}

const CONNECT = 1;

async function readRequest(socket: Socket): Promise<Target | undefined> {
  const request = await readExactly(socket, (beginning) => {
    if (beginning.length < 5) return undefined;
    const [, , , addressType, nameLength] = beginning;
    return { 1: 10, 3: 7 + nameLength!, 4: 22 }[addressType!] ?? 5;
  });
  const [, command, , addressType] = request;
  const port = request.readUInt16BE(request.length - 2);
  const address = request.subarray(addressType === 3 ? 5 : 4, -2);
  if (command !== CONNECT) return undefined;
  if (addressType === 1) return { host: address.join("."), port };
  if (addressType === 3) return { host: address.toString(), port };
  if (addressType === 4) return { host: address.toString("hex").match(/.{4}/g)!.join(":"), port };
  return undefined;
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
