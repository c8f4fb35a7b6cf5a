/** Names of events and modules on the links between the main process and all others. */

/** One action, to or from the main process. */
export const ACTION_CHANNEL = "action";
/** From the main process to a page or the background process, once and first: its boot data. */
export const BOOT_CHANNEL = "boot";
/** The reply to the boot data: the replica is ready for the actions since its snapshot. */
export const REPLICA_READY_CHANNEL = "replica-ready";
/** The answer to that, right after these actions. */
export const REPLICA_CURRENT_CHANNEL = "replica-current";
/** From a page whose snapshot had no records to the main process: it is ready for them now. */
export const RECORDS_WANTED_CHANNEL = "records-wanted";
/** From the main process to the background process, after the last action: save and exit. */
export const FINISH_CHANNEL = "finish";
/** One changed device setting, to or from the main process. */
export const DEVICE_SETTING_CHANNEL = "device-setting";
/** The main process's module that reports when the device settings are on disk. */
export const DEVICE_SETTINGS_MODULE = "device-settings";
/** Main's module through which pages and utility processes ask for a utility process. */
export const UTILITY_PROCESSES_MODULE = "utility-processes";
/** From a utility process to the main process, once it is reachable: its IPC id. */
export const IPC_ID_CHANNEL = "ipc-id";
/** From the main process to a utility process: a client has been given its IPC id and will connect. */
export const HANDED_OUT_CHANNEL = "handed-out";
/** From the main process to a utility process: leave your clients, and exit after the last work for them. */
export const LEAVE_CLIENTS_CHANNEL = "leave-clients";
/** From a service host to the main process: an SSH server refused a channel for a command. */
export const EXEC_ANALYTICS_CHANNEL = "exec-analytics";
/** From a service host to the main process, again and again: a file is on its way that must not be cut short. */
export const UPLOADING_CHANNEL = "uploading";
/** Main's module that keeps the crash reports of pages. */
export const CRASH_REPORTS_MODULE = "crash-reports";
/** Main's module through which all others reach the Mac's Secure Enclave. */
export const SECURE_ENCLAVE_MODULE = "secure-enclave";
/** Main's module through which pages open windows and leave the program. */
export const WINDOWS_MODULE = "windows";
/** Main's module through which pages open files in the user's applications. */
export const APPLICATIONS_MODULE = "applications";
/** Main's module that tells the sign-in screens what this installation offers. */
export const AUTH_MODULE = "auth";
/** Main's module that does for pages what keys need of the machine. */
export const KEYS_MODULE = "keys";
/** The FIDO process's module that finds security keys and makes keys on them. */
export const FIDO2_MODULE = "fido2";
/** Main's module through which the background process starts the program's own cloud service. */
export const CLOUD_SERVICE_MODULE = "cloud-service";
