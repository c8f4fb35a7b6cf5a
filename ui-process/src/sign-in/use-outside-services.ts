import { useEffect, useState } from "react";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import type { OutsideServices } from "#shared/bridge-modules.ts";
import { AUTH_MODULE } from "#shared/channels.ts";

let asked: Promise<OutsideServices> | undefined;
let known: OutsideServices | undefined;

/** Which outside services this installation has. They stay the same while the program runs. */
export function getOutsideServices(): Promise<OutsideServices> {
  asked ??= loadFromBridge(AUTH_MODULE)
    .getOutsideServices()
    .then((services) => {
      known = services;
      return services;
    });
  return asked;
}

/** Nothing until the main process has answered for the first time. */
export function useOutsideServices(): OutsideServices | undefined {
  const [services, setServices] = useState(known);
  useEffect(() => void getOutsideServices().then(setServices), []);
  return services;
}
