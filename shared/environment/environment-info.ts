// The small build, because pages load this before they show anything and the full library is four times as large.
import * as z from "zod/mini";

const common = {
  hostName: z.string(),
  exePath: z.string(),
  /** The folder of the program itself. */
  appPath: z.string(),
  userDataPath: z.string(),
  downloadsPath: z.string(),
  homePath: z.string(),
  appVersion: z.string(),
  locale: z.string(),
  isPackaged: z.boolean(),
  isUnderArm64Translation: z.boolean(),
  /** The kernel's release: the Darwin version on macOS, "10.0." and the build number on Windows. */
  osVersion: z.string(),
  osArch: z.string(),
  osFamily: z.string(),
  osUsername: z.optional(z.string()),
  osInfo: z.string(),
  isDev: z.boolean(),
};

/** What main finds out about the installation once, and hands to every process it starts. */
export const collectedEnvironmentSchema = z.discriminatedUnion("platform", [
  z.object({
    ...common,
    platform: z.literal("win"),
    installSource: z.enum(["Windows Store", "Website"]),
    system32Path: z.string(),
    powershellPath: z.string(),
    cmdPath: z.string(),
    programW6432Path: z.optional(z.string()),
    programFilesPath: z.optional(z.string()),
    localAppDataPath: z.optional(z.string()),
  }),
  z.object({
    ...common,
    platform: z.literal("mac"),
    installSource: z.enum(["App Store", "Website"]),
    isMacosSandbox: z.boolean(),
    shellPath: z.string(),
  }),
  z.object({
    ...common,
    platform: z.literal("linux"),
    installSource: z.enum(["Flatpak", "Snapcraft", "Debian Package", "Custom Linux Distribution"]),
    isOfficialFlatpak: z.boolean(),
    hasFlatpakHostRootAccess: z.boolean(),
    flatpakAppId: z.optional(z.string()),
    shellPath: z.string(),
  }),
]);

export type CollectedEnvironment = z.infer<typeof collectedEnvironmentSchema>;
export type Platform = CollectedEnvironment["platform"];

/** What every process derives for itself from the collected facts. */
interface DerivedEnvironment {
  isSerialAvailable: boolean;
  isSandbox: boolean;
  osDisplayName: string;
  isProduction: boolean;
  defaultLocalTerminalShell: string;
  isSystemDarkThemeSupported: boolean;
  /** Holds the start-up scripts of shells that shell integration injects. */
  shellInjectionDirectory: string;
  knownHostsPath: string;
  sessionLogsPath: string;
  isWindowsAndAtLeastVersion(select: (versions: typeof windowsVersions) => string): boolean;
  isMacAndAtLeastVersion(select: (versions: typeof darwinVersions) => string): boolean;
}

export type EnvironmentInfo = CollectedEnvironment & DerivedEnvironment;

const darwinVersions = { mojave: "18.0.0" };

const windowsVersions = {
  creatorsUpdateVersion: "10.0.15063",
  anniversaryUpdateVersion: "10.0.14393",
  fallCreatorsUpdateVersion: "10.0.16299",
  may2019Update: "10.0.18362",
};

export function inferDetailsAboutEnv(collected: CollectedEnvironment): EnvironmentInfo {
  const { platform, installSource, homePath, userDataPath } = collected;
  const separator = platform === "win" ? "\\" : "/";
  return {
    ...collected,
    isSerialAvailable: !(platform === "linux" && collected.isOfficialFlatpak),
    isSandbox: (platform === "mac" && collected.isMacosSandbox) || installSource === "Snapcraft",
    osDisplayName: getPlatformTrademarkName(platform),
    isProduction: !collected.isDev,
    defaultLocalTerminalShell: platform === "win" ? collected.powershellPath : collected.shellPath,
    isSystemDarkThemeSupported: determineIfSystemDarkThemeSupported(collected),
    shellInjectionDirectory: resolveShellInjectionDirectory(collected.appPath, separator),
    knownHostsPath: [homePath, ".ssh", "known_hosts"].join(separator),
    sessionLogsPath: [userDataPath, "session-logs-v2"].join(separator),
    isWindowsAndAtLeastVersion: (select) => isWindowsAndAtLeastVersion(collected, select),
    isMacAndAtLeastVersion: (select) => isMacAndAtLeastVersion(collected, select),
  };
}

type OsFacts = Pick<CollectedEnvironment, "platform" | "osVersion">;

function isMacAndAtLeastVersion(
  { platform, osVersion }: OsFacts,
  select: (versions: typeof darwinVersions) => string,
): boolean {
  return platform === "mac" && isAtLeast(osVersion, select(darwinVersions));
}

function isWindowsAndAtLeastVersion(
  { platform, osVersion }: OsFacts,
  select: (versions: typeof windowsVersions) => string,
): boolean {
  return platform === "win" && isAtLeast(osVersion, select(windowsVersions));
}

function getPlatformTrademarkName(platform: Platform): string {
  const names: Partial<Record<string, string>> = { win: "Windows", mac: "macOS", linux: "Linux" };
  const name = names[platform];
  if (!name) throw new Error("Unsupported platform");
  return name;
}

/** A packaged program can't run scripts from inside its archive, so they are unpacked next to it. */
function resolveShellInjectionDirectory(appPath: string, separator = "/"): string {
  return [appPath.replace("app.asar", "app.asar.unpacked"), "out", "shell-integration"].join(separator);
}

function determineIfSystemDarkThemeSupported(environment: CollectedEnvironment): boolean {
  return (
    (environment.platform === "linux" && environment.isOfficialFlatpak) ||
    isMacAndAtLeastVersion(environment, ({ mojave }) => mojave) ||
    isWindowsAndAtLeastVersion(environment, ({ may2019Update }) => may2019Update)
  );
}

/** Compares major, minor and patch. */
export function isAtLeast(version: string, threshold: string): boolean {
  const numbers = readVersion(version);
  if (!numbers) return false;
  const wanted = readVersion(threshold)!;
  const index = numbers.findIndex((number, position) => number !== wanted[position]);
  return index < 0 || numbers[index]! > wanted[index]!;
}

/** Major, minor and patch of the first version in a text. */
function readVersion(text: string): number[] | undefined {
  const found = /(\d+)(?:\.(\d+))?(?:\.(\d+))?/.exec(text);
  return found?.slice(1).map((digits = "0") => Number(digits));
}
