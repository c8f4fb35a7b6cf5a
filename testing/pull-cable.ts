import type { Socket } from "node:net";
import type { TestContext } from "node:test";
import koffi from "koffi";

/** The system's numbers for attaching a packet filter to a socket, and for taking it off. */
const [SOL_SOCKET, SO_ATTACH_FILTER, SO_DETACH_FILTER] = [1, 26, 27];
/** A filter of a single instruction: drop the packet. */
const dropAll = Buffer.from([6, 0, 0, 0, 0, 0, 0, 0]);

const Filter = koffi.struct({ length: "uint16_t", instructions: "uint8_t *" });
const setOption = koffi
  .load(null)
  .func("int setsockopt(int socket, int level, int option, const void *value, unsigned int length)");

/**
 * Lets nothing reach this end of a connection any more, so that the other end's system gets no acknowledgement. Returns
 * how to plug the cable in again.
 */
export function pullCable(test: TestContext, socket: Socket): () => void {
  const { _handle: handle } = socket as unknown as { _handle: { fd: number } };
  const filter = Buffer.alloc(koffi.sizeof(Filter));
  koffi.encode(filter, Filter, { length: 1, instructions: dropAll });
  const failure = setOption(handle.fd, SOL_SOCKET, SO_ATTACH_FILTER, filter, filter.length);
  if (failure) throw new Error("The system attaches no filter");
  // The socket will not hear of the other end's close.
  test.after(() => void socket.destroy());
  return () => void setOption(handle.fd, SOL_SOCKET, SO_DETACH_FILTER, filter, filter.length);
}
