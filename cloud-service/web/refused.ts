import { ZodError } from "zod";
import type { GatewayErrorName } from "#shared/cloud/gateway.ts";
import type { Refusal } from "#shared/cloud/operations.ts";
import { UNEXPLAINED } from "#shared/failure.ts";

/** Ends a request with this status and body. Thrown inside a transaction, it rolls that back. */
export class Refused extends Error {
  override name = "Refused";
  readonly status: number;
  readonly body: Refusal | object;

  constructor(status: number, body: Refusal | string | object) {
    super(typeof body === "string" ? body : JSON.stringify(body));
    this.status = status;
    this.body = typeof body === "string" ? { detail: body } : body;
  }

  static field(name: string, text: string, status = 400): Refused {
    return new Refused(status, { [name]: [text] });
  }
}

/** A refusal that the sign-in gateway has a name for. */
export class GatewayRefused extends Refused {
  readonly key: GatewayErrorName;

  constructor(key: GatewayErrorName, message = "") {
    super(400, message);
    this.key = key;
  }
}

/** What a client is told of any failure: its own fault by field, ours without details and with a line in the log. */
export function toRefusal(error: unknown): Refused {
  if (error instanceof Refused) return error;
  if (!(error instanceof ZodError)) {
    console.error("A request has failed:", error);
    return new Refused(500, UNEXPLAINED);
  }
  const fields = new Map<string, string[]>();
  for (const { path, message } of error.issues) {
    const name = String(path[0] ?? "error");
    if (!fields.has(name)) fields.set(name, [message]);
  }
  return new Refused(400, Object.fromEntries(fields));
}
