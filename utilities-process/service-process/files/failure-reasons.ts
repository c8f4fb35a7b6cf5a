import {
  CONNECTION_LOST,
  FAILURE,
  NO_CONNECTION,
  PERMISSION_DENIED,
  UNSUPPORTED,
} from "#native/libvellmar/sftp-answer.ts";
import { failureOf, hasCode, hasStatus } from "#shared/failure.ts";
import { SftpReadLinkError, SftpSessionError } from "#shared/files/errors.ts";

/** Neither a full disk nor a lost connection. */
export const isForbidden = (error: unknown) =>
  hasCode(answerBehind(error), "EACCES", "EPERM") ||
  hasStatus(answerBehind(error), PERMISSION_DENIED, UNSUPPORTED);

/** Some servers say no more about an owner or a mode that they do not set, or a mounted file that must stay. */
export const isRefused = (error: unknown) =>
  isForbidden(error) || hasStatus(error, FAILURE) || hasCode(error, "EBUSY");

/** Also if somebody has added what that has led to. */
export const isConnectionLost = (error: unknown): boolean =>
  hasStatus(error, NO_CONNECTION, CONNECTION_LOST) ||
  (error instanceof Error && error.cause !== undefined && isConnectionLost(error.cause));

/** Whether the server or the disk has said no, which it may well do for one item only. */
export function isAnswer(error: unknown): boolean {
  const { code, status } = failureOf(answerBehind(error));
  return (code ?? status) !== undefined && !isConnectionLost(error);
}

/** The same for all failures that a user would take for one. It is not meant to be read. */
export function reasonOf(error: unknown): string | number {
  const { code, status, message } = failureOf(answerBehind(error));
  return code ?? status ?? message;
}

/** A session puts a path into its failures, and keeps the answer of the server or the disk as their cause. */
const answerBehind = (error: unknown) =>
  error instanceof SftpSessionError || error instanceof SftpReadLinkError ? error.cause : error;
