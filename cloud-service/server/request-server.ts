import type { IncomingMessage, ServerResponse } from "node:http";
import type { OperationName } from "#shared/cloud/operations.ts";
import { type Operation, operations } from "#shared/cloud/operations.ts";
import type { Session, Sessions } from "../accounts/sessions.ts";
import { JsonText } from "../sync/records.ts";
import type { Handlers } from "./handlers.ts";
import type { NextAnswers } from "./next-answers.ts";
import { Refused } from "./refused.ts";

/** Operations that carry all records of an account, and what they and all others may send. */
const largeOperations: ReadonlySet<string> = new Set(["sync", "changePassword", "accountRecovery"]);
export const LARGE_BODY_BYTES = 256 * 1024 * 1024;
const SMALL_BODY_BYTES = 4 * 1024 * 1024;

const byAddress = new Map(
  Object.entries(operations as Record<string, Operation>).map(([name, operation]) => [
    `${operation.method} ${operation.path}`,
    { name: name as OperationName, ...operation },
  ]),
);

/** Answers what comes below `/api/`. */
export function requestServer(handlers: Handlers, sessions: Sessions, nextAnswers: NextAnswers) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const url = new URL(request.url ?? "", "http://service");
    const operation = byAddress.get(`${request.method} ${url.pathname}`);
    if (!operation) return send(response, 404, { detail: "Not found." });
    const next = nextAnswers.take(operation.name);
    if (next === "silence") return;
    try {
      if (typeof next === "number") throw new Refused(next, "Refused.");
      const session = operation.isOpen ? undefined : requireSession(sessions, request.headers.authorization);
      const body =
        operation.method === "GET"
          ? Object.fromEntries(url.searchParams)
          : await readJson(
              request,
              largeOperations.has(operation.name) ? LARGE_BODY_BYTES : SMALL_BODY_BYTES,
            );
      const handler = handlers[operation.name] as (body: unknown, session?: Session) => unknown;
      const answer = await handler(check(operation, body), session);
      if (next === "lost") return void request.socket.destroy();
      send(response, answer === undefined ? 204 : 200, answer);
    } catch (error) {
      if (error instanceof Refused) return send(response, error.status, error.body);
      console.error(`${operation.name} has failed:`, error);
      send(response, 500, { detail: "Something went wrong." });
    }
  };
}

export function requireSession(sessions: Sessions, authorization: string | undefined): Session {
  return sessions.find(authorization?.replace(/^\w+ /, "") ?? "");
}

/** The body in the form that the operation takes; a refusal names the fields. */
export function check({ body: schema }: Pick<Operation, "body">, body: unknown): unknown {
  const checked = schema.safeParse(body);
  if (checked.success) return checked.data;
  const fields: Record<string, string[]> = {};
  for (const { path, message } of checked.error.issues) {
    const name = String(path[0] ?? "error");
    fields[name] = [...(fields[name] ?? []), message];
  }
  throw new Refused(400, fields);
}

async function readJson(request: IncomingMessage, limit: number): Promise<unknown> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request) {
    length += chunk.length;
    if (length > limit) throw new Refused(413, "The request is too large.");
    chunks.push(chunk);
  }
  if (length === 0) return undefined;
  try {
    return JSON.parse(Buffer.concat(chunks).toString());
  } catch {
    throw new Refused(400, "The request is no JSON.");
  }
}

function send(response: ServerResponse, status: number, answer: unknown): void {
  if (answer === undefined) return void response.writeHead(status).end();
  const text = Buffer.from(answer instanceof JsonText ? answer.text : JSON.stringify(answer));
  response.writeHead(status, { "content-type": "application/json", "content-length": text.length }).end(text);
}
