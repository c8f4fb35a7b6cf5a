import { type Action, createAction } from "./create-action.ts";

/**
 * Work that one process asks of another: `request` names it, exactly one `success` or `failure` answers it
 * under the same request id.
 */
export function createRequest<Payload = void, Result = void, Failure = unknown>(name: string) {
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

// biome-ignore lint/suspicious/noExplicitAny: who only awaits or serves takes families of any failure
export type RequestFamily<Payload, Result, Failure = any> = ReturnType<
  typeof createRequest<Payload, Result, Failure>
>;

/** The one member of a family that an action is, if it is any. */
export function readFamilyMember({ type, meta }: Action) {
  const [, name, member] = /^(.+)\/(request|success|failure)$/.exec(type) ?? [];
  if (!name || meta?.requestId === undefined) return undefined;
  return { name, member: member as "request" | "success" | "failure", requestId: meta.requestId };
}
