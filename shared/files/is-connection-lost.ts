import { CONNECTION_LOST, NO_CONNECTION } from "#native/libvellmar/sftp-answer.ts";
import { hasStatus } from "../failure.ts";

/** Whether a failure is the loss of the connection, or has that as its cause. */
export const isConnectionLost = (error: unknown): boolean =>
  hasStatus(error, NO_CONNECTION, CONNECTION_LOST) ||
  (error instanceof Error && error.cause !== undefined && isConnectionLost(error.cause));
