/*
 * Provides the cloud side for tests: a service running in this process, clients connected to it,
 * and a false gateway placed between the two. A test passes the address of the service or of the
 * false gateway to the clients, which then behave as on a device. Servers started here are closed
 * when the test ends.
 */
import { once } from "node:events";
import { Agent } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { WebSocketServer } from "ws";
import type { DeviceRecord } from "#shared/cloud/records.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { type CloudService, startCloudService } from "../../../cloud-service/start-cloud-service.ts";
import type { ApiClientFields } from "./api-client.ts";
import { CloudAddresses } from "./cloud-addresses.ts";
import { CloudApi } from "./cloud-api.ts";
import { GRPCApi } from "./gateway/grpc-api.ts";

type Test = Pick<TestContext, "after">;

/** Starts the real service in this process, on a temporary folder. */
export async function startTestCloud(test: Test, folder = temporaryFolder(test)): Promise<CloudService> {
  // The service keeps its data in a "cloud" folder inside the given one, so a test that passes the
  // same folder again can restart it on the same data.
  const service = await startCloudService({ folder: join(folder, "cloud"), loopbackCandidatesOnly: true });
  // Remembers that the test closed the service itself, so that the hook does not close it a second
  // time.
  let isClosed = false;
  test.after(() => isClosed || service.close());
  return {
    ...service,
    close() {
      isClosed = true;
      return service.close();
    },
  };
}

/** The API clients that a device uses to talk to the service. */
export function connectToCloud(
  { address, key = "" }: { address: string; key?: string },
  fields: Partial<ApiClientFields> = {},
) {
  const addresses = new CloudAddresses({
    // Every client is pointed at the given address; no further service is started.
    startOwnService: async () => ({ address, key }),
    makeSecureAgent: () => new Agent(),
  });
  // The given fields come last and so override the defaults, the addresses included.
  const api = new CloudApi({ addresses, client_version: "1", platform: "Desktop", ...fields });
  const { silenceMs } = api;
  const gateway = new GRPCApi(
    () => ({ addresses, silenceMs, signal: api.sessionSignal }),
    fields.isSSLVerificationFailedCallback,
  );
  return { api, gateway };
}

/** A man in the middle: forwards everything except the service's proof, which it has to guess. */
export async function startFalseGateway(test: Test, service: { address: string }) {
  const sockets = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  test.after(() => sockets.close());
  sockets.on("connection", (client, request) => {
    // The same path is opened on the real service, so the gateway method in it is kept.
    const real = new WebSocket(service.address.replace("http", "ws") + request.url);
    const opened = once(real as never, "open");
    // The client may send before the real connection is open. Waiting for the same promise holds
    // its messages back and keeps their order.
    client.on("message", (data) => void opened.then(() => real.send(String(data))));
    real.addEventListener("message", ({ data }) => {
      const [event, payload] = JSON.parse(data);
      // Only messages from the service pass here. The client's proof goes through unchanged, so
      // the service accepts the password and it is left to the client to notice the wrong proof.
      if (payload.proof) payload.proof = Buffer.alloc(32).toString("base64");
      client.send(JSON.stringify([event, payload]));
    });
  });
  await once(sockets, "listening");
  return { address: `http://127.0.0.1:${(sockets.address() as AddressInfo).port}` };
}

/**
 * The token follows from the name, so devices with different names differ and the same name gives
 * an equal record.
 */
export const testDevice = (name: string): DeviceRecord => ({
  token: `token of ${name}`,
  name,
  app_version: "1",
  os_version: "1",
  sub_name: "",
  mobile_type: "Desktop",
});
