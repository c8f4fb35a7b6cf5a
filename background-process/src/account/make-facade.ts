import { join } from "node:path";
import type { Store } from "@reduxjs/toolkit";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { CLOUD_SERVICE_MODULE } from "#shared/channels.ts";
import type { OwnCloudServiceModule } from "#shared/cloud/service-process.ts";
import { endpoints } from "#shared/endpoints.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { Link } from "#shared/link/link.ts";
import type { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { getSslVerificationStatus } from "#shared/state/api-certificate.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { CloudAddresses } from "../api/cloud-addresses.ts";
import { CloudApi } from "../api/cloud-api.ts";
import { GRPCApi } from "../api/gateway/grpc-api.ts";
import { createPinnedAgent } from "../api-certificate/pinned-agent.ts";
import { SettingsCollection } from "../storage/local-tables/settings-collection.ts";
import { ApiFacade } from "./api-facade.ts";
import { describeDevice } from "./device-info.ts";

interface BackgroundProcess {
  mainLink: Link;
  store: Store<RootState>;
  runner: WorkflowRunner;
  sepKeys: SepKeyService;
}

/** Builds the facade with the real program's dependencies. */
export function makeFacade({ mainLink, store, runner, sepKeys }: BackgroundProcess): ApiFacade {
  const { userDataPath, sessionLogsPath } = getEnvironment();
  const databasePath = join(userDataPath, "store", "records.sqlite");
  const isSSLVerificationFailedCallback = () => dispatchRequest(runner, getSslVerificationStatus, undefined);
  const ownService = mainLink.use<OwnCloudServiceModule>(CLOUD_SERVICE_MODULE);
  const addresses = new CloudAddresses({
    startOwnService: () => ownService.start(),
    makeSecureAgent: (host) =>
      createPinnedAgent({ host, pins: endpoints.cloudServicePins }, store, { keepAlive: true }),
  });
  const api = new CloudApi({
    addresses,
    client_version: describeDevice().app_version,
    platform: "Desktop",
    isSSLVerificationFailedCallback,
  });
  const { silenceMs } = api;
  const connect = () => ({ addresses, silenceMs, signal: api.sessionSignal });
  return new ApiFacade({
    api,
    gRPCApi: new GRPCApi(connect, isSSLVerificationFailedCallback),
    settings: new SettingsCollection(databasePath),
    storeParts: { databasePath },
    sessionLogsPath,
    sepKeys,
    dispatch: store.dispatch,
  });
}
