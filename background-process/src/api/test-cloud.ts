import { Agent } from "node:https";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { DeviceRecord } from "#shared/cloud/records.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { type CloudService, startCloudService } from "../../../cloud-service/start-cloud-service.ts";
import type { ApiClientFields } from "./api-client.ts";
import { CloudAddresses } from "./cloud-addresses.ts";
import { CloudApi } from "./cloud-api.ts";
import { GRPCApi } from "./gateway/grpc-api.ts";

type Test = Pick<TestContext, "after">;

/** The real service in this process, on a folder that goes with the test. */
export async function startTestCloud(test: Test, folder = temporaryFolder(test)): Promise<CloudService> {
  const service = await startCloudService({ folder: join(folder, "cloud") });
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

/** What a device has to speak with the service. */
export function connectToCloud(service: { address: string }, fields: Partial<ApiClientFields> = {}) {
  const addresses = new CloudAddresses({
    startOwnService: async () => service.address,
    makeSecureAgent: () => new Agent(),
  });
  const api = new CloudApi({ addresses, client_version: "1", platform: "Desktop", ...fields });
  const { silenceMs } = api;
  const gateway = new GRPCApi(
    () => ({ addresses, silenceMs, signal: api.sessionSignal }),
    fields.isSSLVerificationFailedCallback,
  );
  return { api, gateway };
}

export const testDevice = (name: string): DeviceRecord => ({
  token: `token of ${name}`,
  name,
  app_version: "1",
  os_version: "1",
  sub_name: "",
  mobile_type: "Desktop",
});
