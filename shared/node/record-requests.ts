import { subscribe } from "node:diagnostics_channel";
import type { ClientRequest, IncomingMessage } from "node:http";
import { endpoints } from "../endpoints.ts";
import { crashReporting } from "../logger/logger.ts";

interface FetchAnswer {
  request: { origin: string; path: string; method: string };
  response: { statusCode: number };
}

interface HttpAnswer {
  request: ClientRequest;
  response: IncomingMessage;
}

/**
 * Logs each response of the cloud service, without parameters. Requests to other hosts are private and not logged.
 */
export function recordRequests(): void {
  const record = (method: string, address: string, status: number | undefined) => {
    if (!address.startsWith(endpoints.cloudService)) return;
    const url = address.replace(/[?#].*/, "");
    crashReporting.addBreadcrumb("info", `${method} ${url}`, { method, url, status }, "fetch");
  };
  subscribe("undici:request:headers", (answer) => {
    const { request, response } = answer as FetchAnswer;
    record(request.method, request.origin + request.path, response.statusCode);
  });
  subscribe("http.client.response.finish", (answer) => {
    const { request, response } = answer as HttpAnswer;
    record(
      request.method,
      `${request.protocol}//${request.getHeader("host")}${request.path}`,
      response.statusCode,
    );
  });
}
