/** Names of events and modules on the links between the main process and all others. */

/** One action, to main and from it. */
export const ACTION_CHANNEL = "action";
/** Main to a page or the background process, once and before anything else: its boot data. */
export const BOOT_CHANNEL = "boot";
/** The answer to it: from now on the actions since then can come. */
export const REPLICA_READY_CHANNEL = "replica-ready";
/** Main to the background process, after the last action: it shall save what it holds and end. */
export const FINISH_CHANNEL = "finish";
/** One device setting that has changed, to main and from it. */
export const DEVICE_SETTING_CHANNEL = "device-setting";
/** Main's module that tells when the device settings are on disk. */
export const DEVICE_SETTINGS_MODULE = "device-settings";
/** Main's module through which pages and utility processes ask for a utility process. */
export const UTILITY_PROCESSES_MODULE = "utility-processes";
/** A utility process to main, once it can be reached: its IPC id. */
export const IPC_ID_CHANNEL = "ipc-id";
/** Main to a utility process: somebody has got its IPC id and will connect. */
export const HANDED_OUT_CHANNEL = "handed-out";
/** A page or a utility process to main: an SSH server has opened no channel for a command. */
export const EXEC_ANALYTICS_CHANNEL = "exec-analytics";
/** Main's module that keeps the crash reports of pages. */
export const CRASH_REPORTS_MODULE = "crash-reports";
/** Main's module through which all others reach the Mac's Secure Enclave. */
export const SECURE_ENCLAVE_MODULE = "secure-enclave";
/** Main's module through which pages open windows and leave the program. */
export const WINDOWS_MODULE = "windows";
/** Main's module that tells the sign-in screens what this installation offers. */
export const AUTH_MODULE = "auth";
/** Main's module through which the background process has the program's own cloud service started. */
export const CLOUD_SERVICE_MODULE = "cloud-service";
