import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import { GATEWAY_PATH, SYNC_SOCKET_PATH } from "#shared/cloud/api-endpoints.ts";
import type { CloudMail as Mail } from "#shared/cloud/service-process.ts";
import type { Account } from "./accounts/accounts.ts";
import { MAIL_PATH, serveMailPage } from "./mail/mail-pages.ts";
import { gatewayServer } from "./server/gateway-server.ts";
import { makeHandlers } from "./server/handlers.ts";
import { type NextAnswer, NextAnswers } from "./server/next-answers.ts";
import { LARGE_BODY_BYTES, requestServer } from "./server/request-server.ts";
import { serveSyncSocket } from "./server/sync-socket-server.ts";
import { openServiceParts } from "./service-parts.ts";

export interface CloudServiceOptions {
  /** A folder of the service's own. */
  folder: string;
  /** The system picks one that is free, unless it is said here. */
  port?: number;
  /** Where others reach the service, when that is not its own address. */
  publicAddress?: string;
  onMail?: (mail: Mail) => void;
}

export interface CloudService {
  address: string;
  /** The mails that it has sent, the latest first. */
  readMails(): Mail[];
  setAccount(email: string, changes: { schema?: Account["encryption_schema"]; features?: object }): void;
  /** What the next calls of an operation give, in place of the usual. */
  answerNext(operation: string, ...answers: NextAnswer[]): void;
  /** How many of those have not come up yet. */
  countWaiting(operation: string): number;
  close(): Promise<void>;
}

/** A client that says nothing for so long has gone without a word. */
const SILENT_SOCKET_MS = 2 * 60 * 1000;
const CLEANING_MS = 60 * 60 * 1000;

/** Serves the accounts and records of several devices on the loopback address, from one folder. */
export async function startCloudService(options: CloudServiceOptions): Promise<CloudService> {
  const parts = openServiceParts(options.folder, options.onMail);
  const { accounts, sessions, links, mailbox, database } = parts;
  const nextAnswers = new NextAnswers();
  const answer = requestServer(makeHandlers(parts), sessions, nextAnswers);
  const serveGateway = gatewayServer(parts, nextAnswers);

  const server = createServer((request, response) => {
    if (isForeign(request)) return void response.writeHead(403).end();
    if (request.url?.startsWith(MAIL_PATH)) return serveMailPage(links, request, response);
    void answer(request, response);
  });
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGE_BODY_BYTES });
  server.on("upgrade", (request, socket, head) => {
    const path = request.url ?? "";
    const serve = path.startsWith(GATEWAY_PATH)
      ? (client: WebSocket) => serveGateway(client, path.slice(GATEWAY_PATH.length))
      : path === SYNC_SOCKET_PATH
        ? (client: WebSocket) => serveSyncSocket(client, parts, nextAnswers)
        : undefined;
    if (!serve || isForeign(request)) return void socket.destroy();
    sockets.handleUpgrade(request, socket, head, (client) => {
      (socket as Socket).setTimeout(SILENT_SOCKET_MS, () => client.terminate());
      // A client that breaks off has nothing more to be told.
      client.on("error", () => {});
      serve(client);
    });
  });
  server.listen(options.port ?? 0, "127.0.0.1");
  await once(server, "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  links.address = options.publicAddress ?? address;
  accounts.removeExpired();
  const cleaning = setInterval(() => accounts.removeExpired(), CLEANING_MS).unref();

  return {
    address,
    readMails: () => mailbox.read(),
    setAccount(email, { schema, features }) {
      accounts.change(accounts.find(email)!.id, {
        ...(schema && { encryption_schema: schema }),
        ...(features && { features: JSON.stringify(features) }),
      });
    },
    answerNext: (operation, ...answers) => nextAnswers.set(operation, ...answers),
    countWaiting: (operation) => nextAnswers.count(operation),
    async close() {
      clearInterval(cleaning);
      for (const client of sockets.clients) client.terminate();
      server.closeAllConnections();
      server.close();
      await once(server, "close");
      database.close();
    },
  };
}

/** Websites in the user's browser can reach the loopback address, too. */
function isForeign({ headers }: IncomingMessage): boolean {
  return headers.origin !== undefined && URL.parse(headers.origin)?.host !== headers.host;
}
