import { type Agent, type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";

export interface CloudRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: string | Buffer;
  agent: Agent;
  signal: AbortSignal;
  /** The connection counts as lost when no byte has passed in either direction for this long. */
  silenceMs: number;
}

export interface CloudResponse {
  status: number;
  statusText: string;
  body: Buffer;
}

export const isSuccess = (status = 0) => status >= 200 && status <= 299;

/** Resolves when the response begins. The caller must read it to its end, or destroy it. */
export function openRequest({ url, body, silenceMs, ...options }: CloudRequest): Promise<IncomingMessage> {
  const send = url.startsWith("https:") ? requestHttps : requestHttp;
  const headers = { ...options.headers };
  // Node omits this header for methods that rarely have a body, such as DELETE.
  if (body !== undefined) headers["content-length"] = String(Buffer.byteLength(body));
  return new Promise((resolve, reject) => {
    const request = send(url, { ...options, headers }, resolve);
    request.on("error", reject);
    request.setTimeout(silenceMs, () => request.destroy(new Error("The service is silent.")));
    request.end(body);
  });
}

/** Fails unless a complete response arrives. */
export async function sendRequest(request: CloudRequest): Promise<CloudResponse> {
  const response = await openRequest(request);
  const chunks: Buffer[] = [];
  for await (const chunk of response) chunks.push(chunk);
  const { statusCode = 0, statusMessage = "" } = response;
  return { status: statusCode, statusText: statusMessage, body: Buffer.concat(chunks) };
}
