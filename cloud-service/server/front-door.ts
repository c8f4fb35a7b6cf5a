import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { WebSocketServer } from "ws";
import { ApiEndpoints } from "#shared/cloud/api-endpoints.ts";
import { MAX_FRAME_BYTES } from "#shared/cloud/realtime.ts";
import { PROGRAM_KEY_HEADER } from "#shared/cloud/service-process.ts";
import { MAX_SIGNAL_BYTES, SIGNALLING_PATH } from "#shared/cloud/signalling.ts";
import { isLoopback } from "#shared/loopback.ts";
import { CALLBACK_PATH } from "../sign-on/account-site.ts";
import { clientAddress } from "../web/client-network.ts";
import { ClientSocket } from "../web/client-socket.ts";
import { LARGE_BODY_BYTES } from "../web/read-body.ts";
import { Refused, toRefusal } from "../web/refused.ts";
import { send } from "./request-server.ts";

interface Routes {
  /** Whatever it raises is answered as a refusal. */
  answer(request: IncomingMessage, response: ServerResponse, url: URL): void | Promise<void>;
  /** Who serves a WebSocket at this path, if anybody does. */
  socketAt(path: string): ((client: ClientSocket) => void) | undefined;
}

/**
 * How long a connection stays open without a request. One that sets out just as the connection ends is lost, and with the
 * usual five seconds that happens on a busy machine.
 */
const IDLE_MS = 60_000;

/** Every request and socket comes in here: strangers' pages are kept out, and every failure is caught. */
export function frontDoor(
  routes: Routes,
  publicAddress: string | undefined,
): { server: Server; close(): void } {
  const publicHost = publicAddress && new URL(publicAddress).host;
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGE_BODY_BYTES });
  /** By path: the sockets whose frames are smaller. */
  const boundedSockets = new Map([
    [ApiEndpoints.centrifugoWebsocket, new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })],
    [SIGNALLING_PATH, new WebSocketServer({ noServer: true, maxPayload: MAX_SIGNAL_BYTES })],
  ]);

  const server = createServer({ keepAliveTimeout: IDLE_MS }, async (request, response) => {
    try {
      await routes.answer(request, response, checkAddress(request, publicHost));
    } catch (error) {
      // The client has broken off: that is no failure of ours, and nobody waits for an answer.
      if (error === request.errored) return;
      const { status, body } = toRefusal(error);
      if (response.headersSent) response.destroy();
      else send(response, status, body);
    }
  });

  server.on("upgrade", (request, connection: Socket, head) => {
    connection.on("error", () => connection.destroy());
    try {
      const { pathname } = checkAddress(request, publicHost);
      const serve = routes.socketAt(pathname);
      if (!serve) throw new Refused(404, "Not found.");
      const upgrader = boundedSockets.get(pathname) ?? sockets;
      const client = {
        address: clientAddress(request, Boolean(publicHost)),
        programKey: request.headers[PROGRAM_KEY_HEADER],
      };
      upgrader.handleUpgrade(request, connection, head, (socket) =>
        serve(new ClientSocket(socket, connection, client)),
      );
    } catch (error) {
      connection.end(`HTTP/1.1 ${toRefusal(error).status} Refused\r\n\r\n`, () => connection.destroy());
    }
  });

  return {
    server,
    close() {
      for (const { clients } of [sockets, ...boundedSockets.values()]) {
        for (const client of clients) client.terminate();
      }
      server.closeAllConnections();
      server.close();
    },
  };
}

/** Websites in the user's browser can reach the loopback address too, even under a host name of their own. */
function checkAddress(
  { headers: { host, origin }, url }: IncomingMessage,
  publicHost: string | undefined,
): URL {
  const asked = URL.parse(`http://${host}`);
  const isOurHost = asked && (isLoopback(asked) || asked.host === publicHost);
  // A provider may send the user back with a form of its own page; the secret `state` in it is what counts there.
  const from = origin === undefined || url === CALLBACK_PATH ? host : URL.parse(origin)?.host;
  if (!isOurHost || !from || (from !== host && from !== publicHost)) throw new Refused(403, "Forbidden.");
  const address = URL.parse(url ?? "", asked.href);
  if (!address) throw new Refused(400, "The address cannot be read.");
  return address;
}
