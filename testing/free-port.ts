import { randomInt } from "node:crypto";
import { once } from "node:events";
import { connect, createServer } from "node:net";

/**
 * A free loopback port. No other test gets it before this process ends, also while nothing listens on it. It is below
 * the system's ephemeral range, from which all else gets its ports.
 */
export async function freePort(): Promise<number> {
  const port = randomInt(10_000, 32_000);
  // A name outside the file system, which the system takes back with the process.
  const claim = createServer().listen(`\0port ${port} of a test`).unref();
  const probe = createServer();
  try {
    await once(claim, "listening");
    await once(probe.listen(port, "127.0.0.1"), "listening");
  } catch {
    claim.close();
    return freePort();
  }
  probe.close();
  await once(probe, "close");
  return port;
}

export async function isPortOpen(port: number): Promise<boolean> {
  const socket = connect(port, "127.0.0.1");
  const isOpen = await once(socket, "connect").then(Boolean, () => false);
  socket.destroy();
  return isOpen;
}
