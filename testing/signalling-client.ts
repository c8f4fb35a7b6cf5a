import { on, once } from "node:events";
import type { TestContext } from "node:test";
import { WebSocket } from "ws";
import { SIGNALLING_PATH } from "#shared/cloud/signalling.ts";

/** A bare socket to the signalling server, which has sent its registration and read the answer. */
export async function registerAt(
  test: Pick<TestContext, "after">,
  service: { address: string },
  fields: object,
) {
  const socket = new WebSocket(service.address.replace("http", "ws") + SIGNALLING_PATH);
  socket.on("error", () => {});
  test.after(() => socket.terminate());
  const closed = new Promise((resolve) => socket.on("close", resolve));
  const frames = on(socket, "message");
  const next = async () => JSON.parse(String((await frames.next()).value![0]));
  const send = (frame: unknown) => socket.send(JSON.stringify(frame));
  await once(socket, "open");
  send({ type: "register", ...fields });
  const { peerId, status }: { peerId: string; status?: number } = await next();
  return { peerId, status, socket, closed, send, next };
}
