import type { IncomingMessage, ServerResponse } from "node:http";
import { notFound } from "../rights.ts";
import type { ServiceParts } from "../service-parts.ts";
import { eTagOf } from "./logs.ts";
import { WHOLE_LOG } from "./presigned-addresses.ts";

/** Answers the presigned addresses, which need no session: the PUT of a part and the GET of a whole log. */
export async function serveLogStore(
  { logs, logParts, presignedAddresses }: ServiceParts,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
): Promise<void> {
  const permit = presignedAddresses.check(url);
  if (request.method !== (permit.part_number === WHOLE_LOG ? "GET" : "PUT")) throw notFound();
  if (request.method === "PUT") {
    try {
      await logs.putPart(permit, request.iterator({ destroyOnReturn: false }));
    } finally {
      // A client that is still sending would not get to read the refusal.
      request.resume();
    }
    return void response.writeHead(200, { etag: eTagOf(permit) }).end();
  }
  const parts = logs.partsToDownload(permit);
  response.writeHead(200, { "content-type": "application/octet-stream", "content-length": permit.size });
  for await (const piece of logParts.read(parts)) {
    if (!(await sendPiece(response, piece))) return;
  }
  response.end();
}

/** Resolves when the piece's memory may be used again; to false if the client has gone. */
function sendPiece(response: ServerResponse, piece: Buffer): Promise<boolean> {
  return new Promise((resolve) => {
    const onClose = () => resolve(false);
    response.once("close", onClose).write(piece, (error) => {
      response.off("close", onClose);
      resolve(!error);
    });
  });
}
