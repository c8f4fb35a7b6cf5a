import { createContext, useContext } from "react";
import type { ServiceProviders } from "./service-providers.ts";

export const ServiceProvidersContext = createContext<ServiceProviders | undefined>(undefined);

/** The window's service providers, for views that need a service without having a session. */
export function useServiceProviders(): ServiceProviders {
  const providers = useContext(ServiceProvidersContext);
  if (!providers) throw new Error("ServiceProvidersContext is missing upper in the tree");
  return providers;
}
