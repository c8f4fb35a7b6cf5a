import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import { readInviteLink } from "#shared/sharing/invite-link.ts";
import { registerAt } from "./signalling-client.ts";

/**
 * A guest that runs none of the program's sharing code, and so can send anything. It borrows a page for its data
 * channel. Resolves to undefined when it is refused.
 */
export async function connectByHand(
  test: Pick<TestContext, "after">,
  page: Page,
  link: string,
  {
    session,
    ...claims
  }: {
    /** The API token of a signed-in device, by which the service names the guest's account. */
    session?: string;
    participantId?: string;
    password?: string;
    userId?: number;
    username?: string;
  } = {},
) {
  const { peerId: to, password } = readInviteLink(link);
  const line = await registerAt(test, { address: new URL(link).origin }, { role: "participant", session });
  const metadata = { participantId: crypto.randomUUID(), password, username: "", ...claims };
  const connectionId = crypto.randomUUID();
  const end = await page.evaluateHandle(async () => {
    const connection = new RTCPeerConnection();
    const channel = connection.createDataChannel("any", { negotiated: true, id: 0 });
    const received: { type: string }[] = [];
    channel.onmessage = ({ data }) => {
      const message = JSON.parse(atob(data));
      received.push(message);
      if (message.type === "ping") channel.send(btoa(JSON.stringify({ ...message, type: "pong" })));
    };
    await connection.setLocalDescription();
    return { connection, channel, received };
  });
  const sdp = await end.evaluate(({ connection }) => connection.localDescription!.sdp);
  line.send({ to, userId: claims.userId, signal: { type: "offer", connectionId, sdp, metadata } });
  const { signal: answer } = await line.next();
  if (answer.type === "refusal") return void (await end.evaluate(({ connection }) => connection.close()));
  await end.evaluate(({ connection }, answer) => connection.setRemoteDescription(answer), answer);
  // The host learns this end's address from its first packets.
  const { signal: candidate } = await line.next();
  await end.evaluate(({ connection }, candidate) => connection.addIceCandidate(candidate), candidate);
  await page.waitForFunction(({ received }) => received.some(({ type }) => type === "session-state"), end);

  const sendRaw = (...frames: string[]) =>
    end.evaluate(({ channel }, frames) => {
      for (const frame of frames) channel.send(frame);
    }, frames);
  const stamp = () => ({
    timestamp: new Date().toISOString(),
    senderId: metadata.participantId,
    peerId: line.peerId,
    sessionId: to,
    messageId: crypto.randomUUID(),
    version: "2.0.0",
  });
  return {
    participantId: metadata.participantId,
    sendRaw,
    /** `forged` replaces fields of the message's metadata. */
    send: (body: object, forged: object = {}, times = 1) =>
      sendRaw(...Array(times).fill(btoa(JSON.stringify({ ...body, metadata: { ...stamp(), ...forged } })))),
    receivedTypes: () => end.evaluate(({ received }) => received.map(({ type }) => type)),
    untilDisconnected: () => page.waitForFunction(({ channel }) => channel.readyState === "closed", end),
    close: () => end.evaluate(({ connection }) => connection.close()),
  };
}
