import { once } from "node:events";
import { type IncomingMessage, type OutgoingHttpHeaders, request } from "node:http";
import { text } from "node:stream/consumers";
import { WebSocket } from "ws";
import { GATEWAY_PATH } from "#shared/cloud/api-endpoints.ts";
import { HttpError } from "#shared/errors.ts";
import { connectToCloud, testDevice } from "../background-process/src/api/test-cloud.ts";
import { codeAt } from "./accounts/totp.ts";
import type { CloudService } from "./start-cloud-service.ts";

export const password = "correct horse";

export type TestUser = Awaited<ReturnType<typeof signUp>>;

let userCount = 0;

/** A new account with a session, spoken to through the program's own client. */
export async function signUp(service: { address: string }, email = `user${++userCount}@example.com`) {
  const { api, gateway } = connectToCloud(service);
  await gateway.signUp({ email, password });
  const logIn = (device: string, authy_token?: string) =>
    gateway.login({ email, password, device: testDevice(device), authy_token });
  api.updateApiToken((await logIn("first")).credentials.token);
  const securityToken = async () => (await gateway.getSecurityToken(password, api.api_token)).token;
  /** Gives the code that the authenticator app shows now. */
  const turnOnCodes = async () => {
    const { secret } = await api.registerUserTotp();
    const security_token = await securityToken();
    await api.enableTwoFactorAuth({ security_token, otp_token: codeAt(secret, Date.now()) });
    return () => codeAt(secret, Date.now());
  };
  return { email, api, gateway, logIn, securityToken, turnOnCodes };
}

interface RawRequest {
  method?: string;
  headers?: OutgoingHttpHeaders;
  body?: string;
}

/** Sends what the program's client never would. Fails with the status and body of a refusal. */
export async function askRaw({ address }: CloudService, path: string, { body, ...options }: RawRequest = {}) {
  const asked = request(address, { path, agent: false, ...options }).end(body);
  const [response] = (await once(asked, "response")) as [IncomingMessage];
  asked.on("error", () => {});
  const { statusCode: status = 0 } = response;
  const answer = await text(response);
  if (status >= 400) throw new HttpError({ status, responseJSON: answer && JSON.parse(answer) });
}

/** A socket whose `ask` gives the next frame, or "closed" when the service cuts it off first. */
export async function openSocket({ address }: CloudService, path: string, headers: OutgoingHttpHeaders = {}) {
  const socket = new WebSocket(address.replace("http", "ws") + path, { headers });
  await new Promise((resolve, reject) => {
    socket.on("open", resolve).on("error", reject);
    socket.on("unexpected-response", (_, { statusCode: status = 0 }) => reject(new HttpError({ status })));
  });
  const closed = new Promise((resolve) => socket.on("close", () => resolve("closed")));
  return {
    // biome-ignore lint/suspicious/noExplicitAny: each test knows the frame that it expects
    ask(frame: unknown): Promise<any> {
      socket.send(typeof frame === "string" ? frame : JSON.stringify(frame));
      const answer = new Promise((resolve) =>
        socket.once("message", (data) => resolve(JSON.parse(String(data)))),
      );
      return Promise.race([answer, closed]);
    },
  };
}

export const openGateway = (service: CloudService, method: string) =>
  openSocket(service, GATEWAY_PATH + method);
