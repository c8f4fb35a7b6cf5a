import type { Failure } from "../failure.ts";
import { type Action, createAction } from "./create-action.ts";

/**
 * A request from one process to another: `request` starts it, and exactly one `success` or `failure` with the same
 * request id answers it.
 */
export function createRequest<Payload = void, Result = void>(name: string) {
  return {
    request: createAction(`${name}/request`, (payload: Payload, requestId: string = crypto.randomUUID()) => ({
      payload,
      meta: { requestId },
    })),
    success: createAction(`${name}/success`, (payload: Result, requestId: string) => ({
      payload,
      meta: { requestId },
    })),
    failure: createAction(`${name}/failure`, (payload: Failure, requestId: string) => ({
      payload,
      meta: { requestId },
    })),
  };
}

export type RequestFamily<Payload, Result> = ReturnType<typeof createRequest<Payload, Result>>;

/** Tells which member of a request family an action is, if any. */
export function readFamilyMember({ type, meta }: Action) {
  const [, name, member] = /^(.+)\/(request|success|failure)$/.exec(type) ?? [];
  if (!name || meta?.requestId === undefined) return undefined;
  return { name, member: member as "request" | "success" | "failure", requestId: meta.requestId };
}
