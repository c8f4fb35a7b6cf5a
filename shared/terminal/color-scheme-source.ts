import type { Group } from "../records/group.ts";
import type { Host } from "../records/host.ts";
import type { ColorSchemeRecord } from "./built-in-color-schemes.ts";
import { colorSchemes } from "./color-schemes.ts";

type ConfigName = "ssh_config" | "telnet_config";

export interface ColorSchemeSourceData {
  from: "host" | "group" | "global";
  /** The host or group that holds the scheme: where a change is to be written. */
  fromTarget: Host | Group | null;
  /** What is shown now: the override if there is one, else what was found. */
  schemeName: string;
  targetConfigName: ConfigName | null;
}

/** Where the scheme of a host's terminals is set: on the host, on the nearest group that has one, or for all. */
export function getColorSchemeSourceData(
  host: Host | null | undefined,
  configName?: ConfigName | null,
  globalScheme?: string | null,
  override?: Pick<ColorSchemeRecord, "name"> | null,
): ColorSchemeSourceData {
  const overrideKey = override?.name.toLowerCase();
  const shownScheme = colorSchemes.isValidColorSchemeName(overrideKey) ? overrideKey : undefined;
  const holder =
    host && configName
      ? [host, ...host.parentGroups].find((entity) => entity[configName]?.color_scheme)
      : undefined;
  const found = holder && configName ? holder[configName]?.color_scheme : globalScheme;
  return {
    from: holder ? (holder === host ? "host" : "group") : "global",
    fromTarget: holder ?? null,
    schemeName: shownScheme ?? (found || "auto"),
    targetConfigName: configName ?? null,
  };
}
