import { protocolToType } from "../analytics/connection-properties.ts";
import { getHostCustomVaultIdForAnalytics } from "../analytics/names.ts";
import { getAllowedConfigName } from "../records/protocols.ts";
import { getColorSchemeSourceData } from "../terminal/color-scheme-source.ts";
import { terminalColorName } from "../terminal/color-schemes.ts";
import type { Connection } from "./connection.ts";

/** What analytics tell of a connection from the first moment on. `type` is for callers that know a better one. */
export function getConnectionAnalyticsValues(
  { host, protocol }: Connection,
  { vaults, type }: { vaults: Parameters<typeof getHostCustomVaultIdForAnalytics>[1]; type?: string },
) {
  const { from, schemeName } = getColorSchemeSourceData(host, getAllowedConfigName(protocol));
  const isSet = schemeName !== "auto";
  return {
    type: type ?? protocolToType(protocol),
    theme: isSet ? (from === "host" ? "yes" : "inherited") : "no",
    terminalTheme: isSet ? terminalColorName(schemeName) : undefined,
    customVaultID: getHostCustomVaultIdForAnalytics(host, vaults),
  };
}
