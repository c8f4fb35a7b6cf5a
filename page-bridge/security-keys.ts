import { UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { SecurityKeys } from "#shared/fido/security-keys.ts";
import { loadFromBridge } from "./load-from-bridge.ts";
import { connectToUtilityProcess } from "./service-process.ts";

/** The page's way to the FIDO process. */
export const securityKeys = new SecurityKeys(async () =>
  connectToUtilityProcess(await loadFromBridge(UTILITY_PROCESSES_MODULE).requestFidoProcess()),
);
