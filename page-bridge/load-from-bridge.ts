import type { BridgeModules } from "#shared/bridge-modules.ts";
import type { Remote } from "#shared/link/link.ts";
import { mainLink } from "./main-link.ts";

/** A page's only access to the machine: loads the named module, whose operations are all asynchronous. */
export function loadFromBridge<Name extends keyof BridgeModules>(name: Name): Remote<BridgeModules[Name]> {
  return mainLink.use(name);
}
