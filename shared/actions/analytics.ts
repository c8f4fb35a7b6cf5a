import type { Action } from "./create-action.ts";

const PREFIX = "@analytics/";

export type AnalyticsProperties = Record<string, unknown>;

/** Asks the background process to report a product event; nobody waits for it and it changes no state. */
export function analytics(name: string, properties: AnalyticsProperties = {}) {
  return { type: `${PREFIX}${name}`, payload: properties };
}

export function isAnalyticsRequest(action: Action): action is ReturnType<typeof analytics> {
  return typeof action?.type === "string" && action.type.startsWith(PREFIX) && "payload" in action;
}

export function analyticsEventName(request: { type: string }): string {
  return request.type.slice(PREFIX.length);
}
