import { type Agent, type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";

export interface CloudRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: string;
  agent: Agent;
  signal: AbortSignal;
  /** So long without a byte in either direction, and the connection counts as lost. */
  silenceMs: number;
}

export interface CloudResponse {
  status: number;
  statusText: string;
  body: Buffer;
}

/** Fails when no whole answer comes. */
export async function sendRequest({
  url,
  body,
  silenceMs,
  ...options
}: CloudRequest): Promise<CloudResponse> {
  const send = url.startsWith("https:") ? requestHttps : requestHttp;
  const headers = { ...options.headers };
  // Node leaves it out where a body is unusual, as with DELETE.
  if (body !== undefined) headers["content-length"] = String(Buffer.byteLength(body));
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const request = send(url, { ...options, headers }, resolve);
    request.on("error", reject);
    request.setTimeout(silenceMs, () => request.destroy(new Error("The service is silent.")));
    request.end(body);
  });
  const chunks: Buffer[] = [];
  for await (const chunk of response) chunks.push(chunk);
  const { statusCode = 0, statusMessage = "" } = response;
  return { status: statusCode, statusText: statusMessage, body: Buffer.concat(chunks) };
}
