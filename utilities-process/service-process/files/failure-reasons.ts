import { FAILURE, PERMISSION_DENIED, UNSUPPORTED } from "#native/libvellmar/sftp-answer.ts";
import { failureOf, hasCode, hasStatus } from "#shared/failure.ts";
import { SftpReadLinkError, SftpSessionError } from "#shared/files/errors.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";

/** Whether the server or the disk does not allow something, rather than being full or out of reach. */
export const isForbidden = (error: unknown) =>
  hasCode(answerBehind(error), "EACCES", "EPERM") ||
  hasStatus(answerBehind(error), PERMISSION_DENIED, UNSUPPORTED);

/** Some servers say no more about an owner or a mode that they do not set, or a mounted file that must stay. */
export const isRefused = (error: unknown) =>
  isForbidden(error) || hasStatus(error, FAILURE) || hasCode(error, "EBUSY");

/** Whether the server or the disk has said no, which it may well do for one item only. */
export function isAnswer(error: unknown): boolean {
  const { code, status } = failureOf(answerBehind(error));
  return (code ?? status) !== undefined && !isConnectionLost(error);
}

/** A session puts a path into its failures, and keeps the answer of the server or the disk as their cause. */
const answerBehind = (error: unknown) =>
  error instanceof SftpSessionError || error instanceof SftpReadLinkError ? error.cause : error;
