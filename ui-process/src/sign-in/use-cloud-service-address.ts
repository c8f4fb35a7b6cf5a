import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { useOutsideServices } from "./use-outside-services.ts";

/** Empty for the program's own service, and undefined until the main process has answered. */
export function useCloudServiceAddress(): string | undefined {
  const services = useOutsideServices();
  return services && (services.namedCloudService || LocalStorage.getDeprecatedCustomBackendApiUrl() || "");
}
