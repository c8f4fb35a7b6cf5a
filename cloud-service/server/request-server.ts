import type { IncomingMessage, ServerResponse } from "node:http";
import type { OperationName } from "#shared/cloud/operations.ts";
import { type Operation, operations } from "#shared/cloud/operations.ts";
import { PROGRAM_KEY_HEADER } from "#shared/cloud/service-process.ts";
import type { Session, Sessions } from "../accounts/sessions.ts";
import type { ServiceParts } from "../service-parts.ts";
import { JsonText } from "../sync/records.ts";
import { clientAddress } from "../web/client-network.ts";
import { ANONYMOUS_BYTES, LARGE_BODY_BYTES, readBytes, readJson } from "../web/read-body.ts";
import { Refused } from "../web/refused.ts";
import type { Handlers } from "./handlers.ts";
import type { NextAnswers } from "./next-answers.ts";

/** Operations that carry all records of an account, followed by the size limits for them and for all others. */
const largeOperations: ReadonlySet<string> = new Set(["sync", "changePassword", "accountRecovery"]);
const SMALL_BODY_BYTES = 4 * 1024 * 1024;

const routes = Object.entries(operations as Record<OperationName, Operation>).map(([name, operation]) => ({
  ...operation,
  name: name as OperationName,
  pattern:
    typeof operation.path === "string"
      ? undefined
      : new RegExp(`^${operation.path("ID").replaceAll(".", "\\.").replace("ID", "(\\d+)")}$`),
}));

/** The operation at an address, and the id that stands in its path. */
function findOperation(method: string | undefined, path: string) {
  const found = routes.find(
    (route) => route.method === method && (route.pattern?.test(path) ?? route.path === path),
  );
  if (!found) throw new Refused(404, "Not found.");
  return { operation: found, id: found.pattern?.exec(path)?.[1] };
}

/** Handles the requests below `/api/`. */
export function requestServer(
  handlers: Handlers,
  { sessions, programRequests }: Pick<ServiceParts, "sessions" | "programRequests">,
  nextAnswers: NextAnswers,
  isBehindProxy: boolean,
) {
  return async (request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> => {
    const { operation, id } = findOperation(request.method, url.pathname);
    const next = nextAnswers.take(operation.name);
    if (next === "silence") return;
    if (typeof next === "number") throw new Refused(next, "Refused.");
    const findSession = () =>
      operation.isOpen ? undefined : requireSession(sessions, request.headers.authorization);
    const session = findSession();
    const address = clientAddress(request, isBehindProxy);
    if (session && address) sessions.noteAddress(session.deviceId, address);
    const limit = session ? limitOf(operation.name) : ANONYMOUS_BYTES;
    const body =
      operation.method === "GET" ? Object.fromEntries(url.searchParams) : await readBody(request, limit);
    const handler = handlers[operation.name] as (
      body: unknown,
      session?: Session,
      address?: string,
    ) => unknown;
    const parsed = operation.body.parse(id ? { ...Object(body), id: Number(id) } : body);
    // A body can take minutes, in which the session may have ended.
    const current = findSession();
    const answer = await programRequests.serve(request.headers[PROGRAM_KEY_HEADER], current?.account.id, () =>
      handler(parsed, current, address),
    );
    if (next === "lost") return void request.socket.destroy();
    send(response, answer === undefined ? 204 : 200, answer);
  };
}

const limitOf = (name: string) => (largeOperations.has(name) ? LARGE_BODY_BYTES : SMALL_BODY_BYTES);

export function requireSession(sessions: Sessions, authorization: string | undefined): Session {
  return sessions.find(authorization?.replace(/^\w+ /, "") ?? "");
}

async function readBody(request: IncomingMessage, limit: number): Promise<unknown> {
  const bytes = await readBytes(request, limit);
  return bytes.length === 0 ? undefined : readJson(bytes);
}

export function send(response: ServerResponse, status: number, answer: unknown): void {
  if (answer === undefined) return void response.writeHead(status).end();
  if (answer instanceof Uint8Array) {
    return void response.writeHead(status, { "content-type": "application/octet-stream" }).end(answer);
  }
  const text = Buffer.from(answer instanceof JsonText ? answer.text : JSON.stringify(answer));
  // The rest of an oversized body is not worth reading.
  if (status === 413) response.setHeader("connection", "close");
  response.writeHead(status, { "content-type": "application/json", "content-length": text.length }).end(text);
}
