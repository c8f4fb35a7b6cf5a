import type { FileChoice } from "#native/desktop-shell/file-choice.ts";
import type { DerivedPublicKey } from "#native/libvellmar/public-key.ts";
import type { WindowsHelloKey } from "#native/windows-hello/windows-hello.ts";
import type { ConnectionInNewWindow } from "./actions/windows.ts";
import type {
  APPLICATIONS_MODULE,
  AUTH_MODULE,
  CRASH_REPORTS_MODULE,
  KEYS_MODULE,
  SECURE_ENCLAVE_MODULE,
  UTILITY_PROCESSES_MODULE,
  WINDOWS_MODULE,
} from "./channels.ts";
import type { SsoProvider } from "./cloud/sign-on.ts";
import type { FixedPage } from "./fixed-pages.ts";
import type { ImportFile } from "./import/import-input.ts";
import type { KnownHostsFile } from "./known-hosts-file.ts";
import type { CrashReport } from "./logger/crash-reporting.ts";
import type { HostFields } from "./records/host.ts";
import type { SshKeyFields } from "./records/ssh-key.ts";
import type { SecureEnclaveModule } from "./secure-enclave/secure-enclave-operations.ts";

/** Both methods resolve to the IPC id for connecting to the process. */
export interface UtilityProcesses {
  /** A process for exclusive use, which exits with its last client. */
  requestServiceProcess(): Promise<string>;
  /** The one process that talks to security keys. */
  requestFidoProcess(): Promise<string>;
}

export interface CrashReports {
  keep(report: CrashReport): Promise<void>;
}

export interface ExternalLink {
  title?: string;
  url: string;
}

export interface Windows {
  /** Shows a website, or starts a mail. Addresses of any other kind are refused. */
  openExternalLink(link: ExternalLink): Promise<void>;
  openFixedPage(page: FixedPage): Promise<void>;
  /** Only the main process knows the address of the site to which the link leads. */
  buildHostSharingLink(host: HostFields): Promise<string>;
  getSupportAddress(): string;
  /** Writes to a file that the user chooses. Resolves to false if they cancel. */
  saveToFile(proposedName: string, data: string | Uint8Array): Promise<boolean>;
  /** Reads a `known_hosts` file that the user picks; nothing when they cancel. */
  readKnownHostsFile(): Promise<KnownHostsFile | undefined>;
  /** Reads a file to import that the user picks; nothing when they cancel. */
  readImportFile(filters: FileChoice["filters"]): Promise<ImportFile | undefined>;
  openConnectionsInNewWindow(connections: ConnectionInNewWindow[]): Promise<void>;
  /** Opens the application menu at a point of the asking window. */
  popUpMenu(x: number, y: number): void;
  /** Quits and installs the downloaded update; does nothing where no update manager runs. */
  restartAndUpdate(): void;
}

export interface Applications {
  /** Resolves to the path of the application that the user picks, or to undefined if they cancel. */
  chooseApplication(): Promise<string | undefined>;
  /** Without `appPath` the system's default application is used, and the answer may only come when that exits. */
  openFile(path: string, appPath?: string): Promise<"opened" | "applicationNotFound">;
}

/** What an imported file gives a key. It says nothing of a vault. */
export interface ImportedKey
  extends Pick<SshKeyFields, "label" | "passphrase" | "private_key" | "public_key"> {
  certificates: { certificate: string }[];
}

export interface Keys {
  /** The path of a file that the user picks. Resolves to undefined if they cancel. */
  chooseKeyFile(): Promise<string | undefined>;
  /** Resolves to undefined if the file holds no private key. Without a label, the file's name is taken. */
  readSshKeyFromFile(path: string, label?: string): Promise<ImportedKey | undefined>;
  /** Resolves to undefined if the text is no key, or hides its public key behind another passphrase. */
  derivePublicKey(privateKey: string, passphrase: string): Promise<DerivedPublicKey | undefined>;
  getSecurityKeyApplication(): string;
  isWindowsHelloAvailable(): Promise<boolean>;
  createWindowsHelloKey(label: string): Promise<WindowsHelloKey>;
}

/** The outside services whose addresses are set. An address is empty where there is none. */
export interface OutsideServices {
  captchaMediator: string;
  hasBreachCheck: boolean;
  mobileAppPage: string;
  productSite: string;
  featurePortals: { general: string; team: string };
  /** The cloud service that `BACKEND_URL` names, which overrules the one chosen in the settings. */
  namedCloudService: string;
  developmentService: string;
}

type NativeSignIn = { type: "success"; firebaseToken?: string; appleIdToken?: string } | { type: "fallback" };

export interface Auth {
  getOutsideServices(): OutsideServices;
  isCaptchaPageThere(): Promise<boolean>;
  /** "fallback" means that the provider's own page has to be used. */
  macSingleSignIn(provider: SsoProvider): NativeSignIn;
}

/** The modules that the main process provides to pages, by the name under which a page loads them from the bridge. */
export interface BridgeModules {
  [UTILITY_PROCESSES_MODULE]: UtilityProcesses;
  [CRASH_REPORTS_MODULE]: CrashReports;
  [SECURE_ENCLAVE_MODULE]: SecureEnclaveModule;
  [WINDOWS_MODULE]: Windows;
  [AUTH_MODULE]: Auth;
  [APPLICATIONS_MODULE]: Applications;
  [KEYS_MODULE]: Keys;
}
