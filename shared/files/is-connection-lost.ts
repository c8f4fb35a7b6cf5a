import { CONNECTION_LOST, NO_CONNECTION } from "#native/libvellmar/sftp-answer.ts";
import { hasStatus } from "../failure.ts";

/** Also if somebody has added what that has led to. */
export const isConnectionLost = (error: unknown): boolean =>
  hasStatus(error, NO_CONNECTION, CONNECTION_LOST) ||
  (error instanceof Error && error.cause !== undefined && isConnectionLost(error.cause));
