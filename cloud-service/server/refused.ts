import type { Refusal } from "#shared/cloud/operations.ts";

/** Ends a request with this status and body. Raised in a transaction, it undoes that. */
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
