import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { TestContext } from "node:test";

/** An object is the model's answer and is sent as JSON; a number is a status of its server. */
export type ModelReply = object | string | number | "silence";

interface ModelRequest {
  path: string;
  authorization: string | undefined;
  body: { model: string; messages: { role: string; content: string }[] };
}

/** A server that speaks as the server of a language model does, and says what the test tells it to. */
export async function startModelServer(test: Pick<TestContext, "after">) {
  const requests: ModelRequest[] = [];
  const replies: ModelReply[] = [];
  const server = createServer(async (request, response) => {
    const body = (await json(request)) as ModelRequest["body"];
    requests.push({ path: request.url!, authorization: request.headers.authorization, body });
    const reply = replies.shift() ?? 500;
    if (reply === "silence") return;
    if (typeof reply === "number") return void response.writeHead(reply).end();
    const content = typeof reply === "string" ? reply : JSON.stringify(reply);
    response.end(JSON.stringify({ choices: [{ message: { role: "assistant", content } }] }));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  /** Ends the requests that were met with silence. */
  const hangUp = () => server.closeAllConnections();
  test.after(() => {
    hangUp();
    server.close();
  });
  const environment = {
    VELLMAR_MODEL_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    VELLMAR_MODEL_NAME: "test-model",
  };
  return { environment, requests, hangUp, replyNext: (reply: ModelReply) => void replies.push(reply) };
}
