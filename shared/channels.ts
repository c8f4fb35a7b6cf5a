/** Names of events and modules on the links between the main process and all others. */

/** One action, to main and from it. */
export const ACTION_CHANNEL = "action";
/** Main to a page or the background process, once and before anything else: its boot data. */
export const BOOT_CHANNEL = "boot";
/** The answer to it: from now on the actions since then can come. */
export const REPLICA_READY_CHANNEL = "replica-ready";
