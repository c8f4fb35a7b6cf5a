/*
 * Derives a flat set of analytics values from a connection's host and protocol, with the caller's
 * vaults for the vault id.
 */
import { protocolToType } from "../analytics/connection-properties.ts";
import { getHostCustomVaultIdForAnalytics } from "../analytics/names.ts";
import { getAllowedConfigName } from "../records/protocols.ts";
import { getColorSchemeSourceData } from "../terminal/color-scheme-source.ts";
import { terminalColorName } from "../terminal/color-schemes.ts";
import type { Connection } from "./connection.ts";

/**
 * The analytics values that are known from a connection's start. `type` overrides the one derived from the
 * protocol.
 */
export function getConnectionAnalyticsValues(
  { host, protocol }: Connection,
  { vaults, type }: { vaults: Parameters<typeof getHostCustomVaultIdForAnalytics>[1]; type?: string },
) {
  const { from, schemeName } = getColorSchemeSourceData(host, getAllowedConfigName(protocol));
  // The name "auto" stands for no chosen scheme, so `theme` is "no" whatever `from` says. A scheme
  // set on the host gives "yes", one from its group "inherited".
  const isSet = schemeName !== "auto";
  return {
    type: type ?? protocolToType(protocol),
    theme: isSet ? (from === "host" ? "yes" : "inherited") : "no",
    terminalTheme: isSet ? terminalColorName(schemeName) : undefined,
    customVaultID: getHostCustomVaultIdForAnalytics(host, vaults),
  };
}
