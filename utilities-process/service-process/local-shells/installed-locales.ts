import { spawnSync } from "node:child_process";

/** The system on which this process runs, or the host system around the Flatpak sandbox. */
export type System = "own" | "host";

const listCommands = {
  own: ["locale", "-a"],
  host: ["flatpak-spawn", "--host", "locale", "-a"],
} as const;
const LIST_LIMIT_MS = 5000;

const lists: Partial<Record<System, string[]>> = {};

/** The names that `locale -a` gives, asked once. A system without that command has none. */
export function installedLocales(system: System): string[] {
  const [file, ...args] = listCommands[system];
  lists[system] ??=
    spawnSync(file, args, { encoding: "utf8", timeout: LIST_LIMIT_MS }).stdout?.split("\n") ?? [];
  return lists[system];
}

/** Linux lists "en_US.UTF-8" as "en_US.utf8". */
export function isLocaleAmong(locale: string, names: string[]): boolean {
  const normalize = (name: string) => name.toLowerCase().replace("utf-8", "utf8");
  return names.some((name) => normalize(name) === normalize(locale));
}
