import type { BridgeModules } from "#shared/bridge-modules.ts";
import type { Remote } from "#shared/link/link.ts";
import { mainLink } from "./main-link.ts";

/** A page's one door to the machine: the module of this name, whose operations all have to be awaited. */
export function loadFromBridge<Name extends keyof BridgeModules>(name: Name): Remote<BridgeModules[Name]> {
  return mainLink.use(name);
}
